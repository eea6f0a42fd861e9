import type { SlackWebhookStatus } from '../../common/api/rooms';
import type { Person, ServerContext } from '../core/app';
import { badInput } from '../core/failure';
import { keyHint } from '../core/secrets';
import { escapeSlack, isSlackWebhook, postToSlack } from '../slack/post';
import { type RoomRow, updateRoom } from './room';

const ownWebhook = ({ secrets }: ServerContext, room: RoomRow) =>
  room.slack_webhook && secrets.open(room.slack_webhook);

/** Where a room's messages to Slack go: its own webhook, else the server's; null without either. */
export const slackWebhookOf = (ctx: ServerContext, room: RoomRow): string | null =>
  ownWebhook(ctx, room) || ctx.config.slackWebhookUrl;

export function slackStatus(ctx: ServerContext, room: RoomRow): SlackWebhookStatus {
  const own = ownWebhook(ctx, room);
  return {
    configured: Boolean(own),
    hint: own ? keyHint(own) : null,
    envFallback: ctx.config.slackWebhookUrl !== null,
  };
}

/** Null takes the room's own webhook away. */
export function setSlackWebhook(ctx: ServerContext, room: RoomRow, address: string | null): SlackWebhookStatus {
  if (address !== null && !isSlackWebhook(ctx.config, address)) {
    throw badInput(`That is no Slack webhook: its address begins with ${ctx.config.slackHooks}/.`);
  }
  const change = { slack_webhook: address && ctx.secrets.seal(address) };
  updateRoom(ctx.db, room.id, change);
  return slackStatus(ctx, { ...room, ...change });
}

export async function testSlackWebhook(ctx: ServerContext, person: Person, room: RoomRow) {
  const text = escapeSlack(`${person.name} sent this test from “${room.name}”. Its review pings arrive here.`);
  await postToSlack(ctx, text, slackWebhookOf(ctx, room));
  return { used: ownWebhook(ctx, room) ? 'room' : 'server' } as const;
}
