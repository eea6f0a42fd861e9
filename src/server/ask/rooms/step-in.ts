/** Ardix answers a post that didn't ask it, where its space wants that and it is sure. */
import { MAX_QUESTION_CHARS } from '../../../common/ask';
import type { ChatMessage } from '../../../common/chat';
import { spaceIdOf } from '../../../common/spaces';
import type { ServerContext } from '../../core/app';
import type { Database } from '../../core/database';
import { sentenceFor } from '../../core/failure';
import { perServer } from '../../core/per-server';
import { afterCommit, transaction } from '../../core/transaction';
import { roomById } from '../../rooms/room';
import { spacesOf } from '../../spaces/space';
import { clockOf } from '../asker-clock';
import { readQuestion } from '../question';
import { askOptionsOf } from '../settings';
import { underWay } from '../under-way';
import { logDecision } from './ambient-log';
import { answerMessage, replyTo } from './answer-in-room';
import { conversationBefore } from './conversation';
import { ownWords, questionsIn, reasonToStayQuiet } from './judge';

/** A room's posts are judged one after the other, so that two at once can't pass its caps. */
const lastJudged = perServer(() => new Map<string, Promise<void>>());

/**
 * Asked three times for a post: when it is stored, when its turn comes and just before the answer
 * is posted. The room, the space's switch or the workspace's setting may change in between.
 */
function isWelcome(db: Database, { roomId, space }: ChatMessage): boolean {
  const room = roomById(db, roomId);
  const isOn = spacesOf(db, roomId).some(({ id, ambientVorn }) => id === spaceIdOf(space) && ambientVorn);
  return room !== undefined && isOn && askOptionsOf(db, room.org_id).enabled;
}

async function judge(ctx: ServerContext, post: ChatMessage, stopped: AbortSignal): Promise<void> {
  const { db } = ctx;
  if (stopped.aborted || !isWelcome(db, post)) return;
  const reading = { clock: clockOf(ctx, post.senderUserId ?? ''), asker: post.senderUserId ?? '' };
  const question = readQuestion(questionsIn(ownWords(post)).slice(0, MAX_QUESTION_CHARS), reading);
  const reason = reasonToStayQuiet(db, post, question);
  // These reasons are found before the model is asked, so a post that is turned away here costs no
  // answer.
  if (reason) return logDecision(db, post, reason);

  // Only a post in a thread brings earlier messages along. Elsewhere the question has to stand by
  // itself.
  const earlier = post.space?.threadId ? conversationBefore(db, post, reading).earlier : [];
  const asked = { question, earlier, judgedPostId: post.id, clock: reading.clock };
  // A failure is logged here and leaves no answer, so the check below ends the matter without a
  // second entry.
  const answer = await answerMessage(ctx, post, stopped, asked).catch((error) =>
    logDecision(db, post, 'error', { cause: sentenceFor(error) }),
  );
  if (!answer) return;
  if (answer.found.length === 0) {
    // Tells two cases apart: a tool had hits but none was good enough, or there were no hits at
    // all.
    const hasHits = answer.receipt.tools.some(({ count }) => count > 0);
    return logDecision(db, post, hasHits ? 'below_threshold' : 'no_source');
  }
  // The best source decides: scores of 0.4 and 0.9 give 0.9.
  const confidence = Math.max(...answer.sources.map(({ score }) => score));
  // A model that cites nothing has found no answer in the sources.
  if (answer.citations.length === 0) return logDecision(db, post, 'no_source', { confidence });
  // The answer and its decision are stored together, so the caps can't miss an answer that was
  // posted.
  transaction(ctx, () => {
    const isPosted = isWelcome(db, post) && replyTo(ctx, post, answer, true);
    logDecision(db, post, isPosted ? 'team_fact' : 'room_unavailable', { confidence });
  });
}

/** For a post that was just stored. It is judged after everybody has it. */
export function considerPost(ctx: ServerContext, post: ChatMessage): void {
  if (!isWelcome(ctx.db, post)) return;
  const { roomId } = post;
  const queues = lastJudged(ctx);
  afterCommit(ctx, () => {
    // Read before this post takes the place below. Nothing is awaited in between, so two posts
    // can't wait for the same one.
    const before = queues.get(roomId);
    const judged = underWay(ctx, roomId, async (stopped) => {
      await before;
      await new Promise(setImmediate);
      await judge(ctx, post, stopped);
    }).then(() => {
      // A later post may have queued up meanwhile. Deleting its entry would let the next one start
      // without waiting for it.
      if (queues.get(roomId) === judged) queues.delete(roomId);
    });
    queues.set(roomId, judged);
  });
}
