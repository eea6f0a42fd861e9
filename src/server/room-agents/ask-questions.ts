import { z } from 'zod';
import { parseQuestionToolArgs } from '../../main/worker/events/questions';
import { agentTool, type RoomToolSet } from '../agent-tools/tools';
import type { Person, ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { settleNotices } from '../notices/notify';
import { broadcastAgents } from '../rooms/info';
import { requireRoomRole } from '../rooms/room';
import { ASKS, seatOf, updateSeat } from '../rooms/seat';
import { automationOf } from '../runs/automation-terms';
import { showOnce } from '../runs/messages';
import { ownText } from '../runs/voices';

const question = z.object({
  question: z.string().trim().min(1).max(2000),
  header: z.string().max(100).optional(),
  options: z
    .array(
      z.union([
        z.object({ label: z.string().max(500), description: z.string().max(2000).optional() }),
        z.string().max(500),
      ]),
    )
    .max(20)
    .optional(),
  multiSelect: z.boolean().optional(),
});

/** Without a terminal none of the agent tools offers its model a way to ask people. */
export function questionTools(ctx: ServerContext): RoomToolSet {
  const askQuestions = agentTool({
    name: 'plove_ask_questions',
    description:
      'Shows the people of this session a card with questions. Each is {question, header?, options?: [{label, description?}], multiSelect?}; without options they type the answer. End your turn after it: the answers come as the next message.',
    input: z.object({ questions: z.array(question).min(1).max(10) }),
    // It works in plan mode and never waits for an approval.
    effect: 'read',
    call(caller, input) {
      showOnce(ctx, caller, ['questions', parseQuestionToolArgs(input)]);
      return ownText(
        'The questions are shown. End your turn now, without repeating them: the answers come as the next message.',
      );
    },
  });
  return {
    tools: [askQuestions],
    instructions:
      'When you need a decision or facts from the people in this session, also while planning, ask with plove_ask_questions and then end your turn.',
    origins: ['room'],
    isFor: (run) => !automationOf(run),
  };
}

/** The first question that a run has put to people. Its last words only wait for the answer then. */
export const questionOf = (db: Database, runId: string): string | undefined =>
  db
    .prepare<[string], string>(
      `SELECT ifnull(body ->> '$.questions[0].question', '') FROM messages
       WHERE run_id = ? AND call_id IS NULL AND body -> '$.questions' IS NOT NULL ORDER BY ts LIMIT 1`,
    )
    .pluck()
    .get(runId);

/** What the agent has asked is answered, or of no account any more. Says whether it was still open. */
export function settleQuestions(ctx: ServerContext, agentId: string): boolean {
  settleNotices(ctx, agentId);
  return updateSeat(ctx.db, agentId, { asks: ASKS.nothing });
}

/** Somebody has decided that the agent gets no answers. */
export function skipQuestions(ctx: ServerContext, person: Person, roomId: string, agentId: string): void {
  requireRoomRole(ctx.db, person, roomId, 'direct', agentId);
  // Whoever puts away an old card hasn't decided on the plan that came after it.
  if (seatOf(ctx.db, roomId, agentId).asks === ASKS.plan) return;
  if (settleQuestions(ctx, agentId)) broadcastAgents(ctx, roomId);
}
