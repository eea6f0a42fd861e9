/** Where a room's agents meet the team's memory. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { ChatMessage } from '../../common/chat';
import { MAX_MEMORY_CONTENT, type MemoryOverride } from '../../common/memory';
import type { ServerContext } from '../core/app';
import { badInput } from '../core/failure';
import { transaction } from '../core/transaction';
import { maskSecrets } from '../masking/mask-secrets';
import { createMemory } from '../memory/curate';
import { titleOf } from '../memory/learning/rule-notes';
import { answersOffRecord, isOffRecord } from '../memory/off-record';
import { readerOf } from '../memory/reader';
import { recallFor } from '../memory/recall';
import { repositoryOf, type SeatRow, seatOf } from '../rooms/seat';
import type { Told } from '../rooms/told';
import { automationOf } from '../runs/automation-terms';
import { addMessage } from '../runs/messages';
import type { RunRow } from '../runs/run';
import type { AgentText } from '../runs/voices';
import { wordsOf } from '../search/words';
import { spokenOf } from './briefing';
import { type ChatCommand, isToolCommand } from './commands';
import { readDiff } from './diffs';

/** What a room's run keeps for choosing its memory. */
export interface MemoryDetails {
  memory?: MemoryOverride;
  /** The plan that it carries out. */
  planId?: string;
  /** Whether the prompt brings along what was said off the record before. */
  hearsOffRecord?: boolean;
}

const MIN_WORDS = 3;
/** In a space even a longer sentence may speak of the posts before it. */
const MAX_REFERRING = 6;
const REFERS = /\b(?:that|this|it|them|these|those|same|above)\b/i;
const ORIGIN_WAIT_MS = 3000;

/** "Yes, do that" says nothing by itself, so the person's message before it counts too. */
function searchText({ db }: ServerContext, run: RunRow, message: ChatMessage | undefined): string {
  if (!message) return run.prompt;
  // A command of this server has made a prompt of its own.
  const text = message.content.startsWith('/') ? message.content : run.prompt;
  if (message.space?.origin === 'space') {
    const length = wordsOf(text.slice(0, 1000)).length;
    const refers = length < MIN_WORDS || (length <= MAX_REFERRING && REFERS.test(text));
    return refers ? `${text}\n${spokenOf(db, message) ?? ''}` : text;
  }
  if (wordsOf(text.slice(0, 1000)).length >= MIN_WORDS) return text;
  const body = db
    .prepare<unknown[], string>(
      'SELECT body FROM messages WHERE room_id = ? AND agent_id = ? AND sender_id = ? AND ts < ? ORDER BY ts DESC LIMIT 1',
    )
    .pluck()
    .get(run.room_id, run.agent_id, run.person_id, message.ts);
  const before: ChatMessage | undefined = body && JSON.parse(body);
  return before && !isOffRecord(db, run.room_id, before.space) ? `${text}\n${before.content}` : text;
}

/** The part of a run's prompt that comes from the team's memory. A command of the agent's own tool gets none. */
export async function memoryFor(
  ctx: ServerContext,
  run: RunRow,
  seat: SeatRow,
  message: ChatMessage | undefined,
  { memory, planId, hearsOffRecord }: MemoryDetails,
  told: Told,
): Promise<AgentText | undefined> {
  const { db } = ctx;
  // Seats from before origins were kept ask once.
  if (!seat.repo_url && seat.origin_url === null) {
    await Promise.race([readDiff(ctx, seat).catch(() => {}), sleep(ORIGIN_WAIT_MS, null, { ref: false })]);
  }
  const automation = automationOf(run);
  const ownQuery = () => (isToolCommand(run.prompt) ? null : searchText(ctx, run, message));
  return recallFor(ctx, run, {
    query: automation ? automation.memoryQuery : ownQuery(),
    repoUrl: repositoryOf(seatOf(db, seat.room_id, seat.id)),
    override: memory,
    told,
    isOffRecord:
      hearsOffRecord ||
      isOffRecord(db, run.room_id, message?.space) ||
      answersOffRecord(db, planId ?? message?.space?.handoff?.messageId),
  });
}

export const rememberCommand = (ctx: ServerContext): ChatCommand => ({
  anytime: true,
  check({ rest }) {
    if (!rest) throw badInput('Write the fact after /remember.');
    if (rest.length > MAX_MEMORY_CONTENT) throw badInput(`A memory holds at most ${MAX_MEMORY_CONTENT} characters.`);
  },
  run({ person, room, seat, rest }) {
    const sender = { ...readerOf(ctx.db, room.org_id, person.id), name: person.name };
    // Masked before the title is cut from it, which could leave half of a secret.
    const content = maskSecrets(rest);
    const fact = { scope: 'room', scopeId: room.id, repoUrl: repositoryOf(seat), kind: 'decision' } as const;
    transaction(ctx, () => {
      const { title } = createMemory(ctx, sender, { ...fact, title: titleOf(content), content });
      addMessage(ctx, {
        roomId: room.id,
        agentId: seat.id,
        role: 'system',
        content: `Saved to this room’s memory: ${title}`,
      });
    });
  },
});
