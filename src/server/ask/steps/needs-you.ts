import { type Found, type Search, type StepResult, skipped, subtitleOf } from '../found';
import { shownTitle, waitingFor } from '../waiting';

export const WAITING = 'Waiting for you';
export const NOTHING_WAITS = 'Nothing is waiting for you right now.';

export function needsYouStep(asking: Search): StepResult {
  const { ctx, reach, intent, judgedPostId } = asking;
  if (!intent.asksNeeds || judgedPostId) return skipped('The question doesn’t ask what waits for you');
  // How issues stand, the records tell.
  const waiting = waitingFor(ctx, reach).filter(({ label }) => !intent.records || label === 'Review');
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
  return { found, detail: waiting.length > found.length ? `The first of ${waiting.length}` : '' };
}
