import { questionToArdix } from '../../../common/ask';
import type { SpaceMeta } from '../../../common/chat';
import { SPACE_CHANNEL_ID } from '../../../common/message-kinds';
import type { PloveExtras } from '../../../common/room-events';
import { GENERAL_SPACE_ID } from '../../../common/spaces';
import { attachedOnlyText, saidTo, type TargetRoom, type Written, whyNotTo, whyUnclear } from '../context/handoff';
import { findMentions, type MentionTarget, parseAgentMentions } from '../context/mentions';
import type { Outgoing } from '../live/room-state';
import type { SpacePerson } from './space-context';

/** What a person sends from a space or one of its threads. */
export interface SpaceSendInput extends Written {
  threadId?: string;
  memory?: PloveExtras['memory'];
}

/**
 * The colleagues whom a text calls, be it by their first name alone, without mentioning them: they aren't among `options`, or
 * weren't chosen there.
 */
export function calledInVain(
  text: string,
  options: readonly MentionTarget[],
  colleagues: readonly { userId: string; name: string }[],
): string[] {
  // Ardix alone hears its questions.
  if (!text.includes('@') || questionToArdix(text)) return [];
  const labels = new Set(options.map(({ label }) => label.trim().toLowerCase()));
  const called = colleagues.flatMap(({ userId, name }) =>
    [name, name.trim().split(' ')[0]!].map((label) => ({ id: userId, label, name })),
  );
  const missed = called.filter(({ label }) => !labels.has(label.trim().toLowerCase()));
  const named = findMentions<MentionTarget>(text, [...options, ...missed]);
  const isTold = ({ id }: MentionTarget) => options.some((option) => option.id === id && named.includes(option));
  return [...new Set(missed.flatMap((each) => (named.includes(each) && !isTold(each) ? each.name : [])))];
}

/**
 * The messages that a post travels as: one for each agent that it addresses, else one for the space. A sentence says why
 * it can't go anywhere.
 */
export function messagesForPost(
  room: TargetRoom,
  people: readonly SpacePerson[],
  spaceId: string,
  input: SpaceSendInput,
): Outgoing[] | string {
  const { text, attachmentIds, docIds = [], meant, threadId, threadAgentId, handoff, offRecord, memory } = input;
  const space: SpaceMeta = {
    origin: 'space',
    ...(spaceId !== GENERAL_SPACE_ID && { spaceId }),
    ...(threadId ? { threadId } : offRecord && { offRecord }),
  };
  const extras = { attachmentIds, docIds, space };

  // Whoever is mentioned in it or in its quote, and whoever the thread is with, Ardix alone is asked.
  const asked = questionToArdix(text);
  if (asked) {
    if (!asked.question) return 'Add a question for @Ardix';
    const quote = asked.quote && `${asked.quote.replace(/^/gm, '> ')}\n\n`;
    return [{ agentId: SPACE_CHANNEL_ID, text: `${quote}@Ardix ${asked.question}`, extras }];
  }

  const persons = people.flatMap(({ userId, isMe, name }) => (userId && !isMe ? { id: userId, label: name } : []));
  const mentionUserIds = findMentions(text, persons, meant).map(({ id }) => id);
  if (mentionUserIds.length > 0) space.mentionUserIds = mentionUserIds;

  const live = room.agents.filter(({ status }) => status !== 'stopped');
  const mentioned = parseAgentMentions(text, live, persons, meant);
  const unclear = whyUnclear(room.agents, meant, mentioned.unclear);
  if (unclear) return unclear;
  const ids =
    threadAgentId && !mentioned.agentIds.includes(threadAgentId)
      ? [threadAgentId, ...mentioned.agentIds]
      : mentioned.agentIds;
  const targets = ids.flatMap((id) => room.agents.find((agent) => agent.id === id) ?? []);
  if (!targets[0]) {
    return handoff ? 'Mention an agent with @ to hand this reply to' : [{ agentId: SPACE_CHANNEL_ID, text, extras }];
  }

  const body = saidTo(targets, mentioned, input) || (handoff ? 'Continue from this result.' : attachedOnlyText(input));
  if (!body) return `Add a message for @${targets[0].label}`;
  return (
    whyNotTo(room, targets, 'wait for the reply or open the agent to stop it') ??
    targets.map(({ id }) => ({
      agentId: id,
      text: body,
      extras: { ...extras, memory, space: handoff && handoff.agentId !== id ? { ...space, handoff } : space },
    }))
  );
}
