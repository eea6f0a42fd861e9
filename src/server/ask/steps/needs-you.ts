import { type Found, hasWords, type Search, type StepResult, skipped, subtitleOf } from '../found';
import { shownTitle, waitingFor } from '../waiting';
import { inReview } from './records';

export const WAITING = 'Waiting for you';
export const NOTHING_WAITS = 'Nothing is waiting for you right now.';

/** What one is asked to look at, beside the work that is in review for everybody. */
const TO_LOOK_AT = new Set(['Review', 'Approval', 'Plan', 'Draft', 'Proposal']);

export async function needsYouStep(asking: Search): Promise<StepResult> {
  const { ctx, reach, intent, judgedPostId } = asking;
  if (!intent.asksNeeds || judgedPostId) return skipped('The question doesn’t ask what waits for you');
  // How issues stand, the records tell.
  const waiting = waitingFor(ctx, reach).filter(({ label }) => !intent.records || TO_LOOK_AT.has(label));
  const found = waiting.slice(0, reach.options.maxSources).map(
    (each): Found => ({
      kind: 'event',
      id: each.id,
      title: shownTitle(each),
      subtitle: subtitleOf(asking, each.label, each.at),
      href: each.href,
      at: each.at,
      score: 1,
      passages: [{ text: `Waits for you. ${each.label}: ${shownTitle(each)}` }],
      heading: WAITING,
      places: [each.place],
    }),
  );
  // Then there is time for what waits for anybody.
  if (found.length === 0 && !intent.records && !hasWords(intent)) {
    return { found: await inReview(asking), note: NOTHING_WAITS };
  }
  return { found, detail: waiting.length > found.length ? `The first of ${waiting.length}` : '' };
}
