import type { Database } from '../core/database';
import { receiptOfRun } from '../memory/receipt';
import { runBefore } from '../runs/conversation';
import { messageRow } from '../runs/messages';
import { isAsWritten } from '../runs/request';
import { type RunRow, runById } from '../runs/run';
import { hasAsked } from './ask-questions';
import { detailsOf } from './prompt';

const ASSENT =
  /^(?:(?:yes|yep|yeah|ok|okay|sure|please|thanks|go|ahead|on|do|it|that|continue|proceed|try|again|sounds|looks|good)\b[\s,.!]*){1,8}$/i;
const MAX_STEPS_BACK = 5;

/**
 * What people wanted of a run, in their own words. An approved plan, a "yes" and the answers to an agent's questions go
 * on with the request before them. Undefined when this server wrote the prompt, as for a command or a merge.
 */
export function requestOf(db: Database, run: RunRow, stepsLeft = MAX_STEPS_BACK): string | undefined {
  const requestBehind = (earlier: RunRow | undefined) => {
    const receipt = earlier && stepsLeft > 0 && receiptOfRun(db, earlier.id);
    const isOnRecord = receipt && receipt.run_kind === 'room' && !receipt.is_off_record;
    return isOnRecord ? requestOf(db, earlier, stepsLeft - 1) : undefined;
  };
  const { planId } = detailsOf(run);
  if (planId) return requestBehind(runById(db, messageRow(db, planId)?.run_id ?? ''));

  const { prompt } = run;
  if (!isAsWritten(db, run)) return undefined;
  const before = runBefore(db, run);
  if (ASSENT.test(prompt.trim())) return requestBehind(before) ?? prompt;
  return [before && hasAsked(db, before.id) && requestBehind(before), prompt].filter(Boolean).join('\n\n');
}
