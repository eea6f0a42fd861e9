import { Readable } from 'node:stream';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ChatMessage } from '../../common/chat';
import type { ServerContext } from '../core/app';
import { runEngine } from '../runs/engine';
import { agentsOf, roomInfo } from './info';
import type { RoomAccess } from './room';

/** A shorter list counts as the whole history, so it must be that. */
const MAX_MESSAGES = 2000;
const CHUNK = 50;

/**
 * The newest messages with a summary that people can read. The app copies rooms in the background this way, so it is
 * written piece by piece and holds nobody else up.
 */
export function exportRoom(ctx: ServerContext, access: RoomAccess): Readable {
  const { db } = ctx;
  const { room } = access;
  runEngine(ctx).flush(room.id);
  const first = db
    .prepare<unknown[], { ts: number }>('SELECT ts FROM messages WHERE room_id = ? ORDER BY ts DESC LIMIT 1 OFFSET ?')
    .get(room.id, MAX_MESSAGES - 1);
  const last = db.prepare<[string], { ts: number | null }>('SELECT max(ts) AS ts FROM messages WHERE room_id = ?');
  const until = last.get(room.id)!.ts ?? 0;
  const read = db.prepare<unknown[], { ts: number; body: string }>(
    `SELECT ts, body FROM messages WHERE room_id = ? AND ts >= ? AND ts <= ? ORDER BY ts LIMIT ${CHUNK}`,
  );
  const agents = agentsOf(ctx, room);
  const labels = new Map(agents.map(({ id, label }) => [id, label]));
  const about = JSON.stringify({ ...roomInfo(ctx, access), agents });

  async function* write() {
    const summary = [`# ${room.name}`];
    yield `{"room":${about},"messages":[`;
    let from = first?.ts ?? 0;
    let separator = '';
    for (;;) {
      const rows = read.all(room.id, from, until);
      if (rows.length === 0) break;
      yield separator + rows.map(({ body }) => body).join(',');
      separator = ',';
      for (const { body } of rows) summary.push(...asMarkdown(JSON.parse(body), labels));
      from = rows.at(-1)!.ts + 1;
      await nextTurn();
    }
    yield `],"summary":${JSON.stringify(summary.join('\n\n'))}}`;
  }
  return Readable.from(write());
}

function asMarkdown(message: ChatMessage, labels: Map<string, string>): string[] {
  const { role, content, agentId, senderName, toolName, questions } = message;
  const agent = labels.get(agentId ?? '') ?? 'Agent';
  const time = new Date(message.ts).toISOString().slice(0, 16).replace('T', ' ');
  switch (role) {
    case 'user':
      return [`**${senderName ?? 'Somebody'}**${labels.has(agentId ?? '') ? ` to ${agent}` : ''} · ${time}`, content];
    case 'assistant': {
      const text = content || (questions ?? []).map(({ question }) => question).join('\n');
      return text ? [`**${agent}** · ${time}`, text] : [];
    }
    case 'tool': {
      const line = /^.*/.exec(content)![0].slice(0, 200).replaceAll('`', '’');
      return [`> ${toolName ?? 'tool'}${line && line !== toolName ? `: \`${line}\`` : ''}`];
    }
    case 'system':
      return [`_${senderName ?? 'Note'}:_ ${content}`];
  }
}
