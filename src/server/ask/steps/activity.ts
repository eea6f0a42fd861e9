import { type Finished, finishedIn } from '../finished';
import {
  evenWeights,
  type Found,
  MIN_BEST_SCORE,
  type Search,
  type StepResult,
  similarityOf,
  skipped,
  subjectWords,
  subtitleOf,
} from '../found';
import type { Intent } from '../intent';
import { spanNamed } from '../time-span';

/** Of each kind, how many are read for the question's words. */
const MAX_NARROWED = 200;

const timeOf = ({ time = 'past week' }: Intent) => time;

/** As in "Nothing was finished this week." */
export function whenOf(intent: Intent): string {
  const time = timeOf(intent);
  if (/^past|\d/.test(time)) return `in the ${time}`;
  return time === 'recent' ? 'recently' : time;
}

/** "What needs my attention today?" names a time, and doesn't ask what happened in it. */
export const asksActivity = ({ asksNews, asksNeeds, time }: Intent) => asksNews || (time !== undefined && !asksNeeds);

const foundOf = (
  { id, label, title, text, href, at, personId, who, place }: Finished,
  score: number,
  heading: string,
): Found => ({
  kind: 'event',
  id,
  title,
  subtitle: subtitleOf(label, who, at),
  href,
  at,
  score,
  passages: [{ text: text || title }],
  heading,
  places: [place],
  deed: { personId, did: 'had agents work on', what: title },
});

/** `hits` are those of the searches before it. */
export function activityStep({ ctx: { db }, reach, intent, judgedPostId }: Search, hits: Found[]): StepResult {
  if (!asksActivity(intent)) return skipped('The question doesn’t ask what happened');
  const { maxSources } = reach.options;
  const weights = evenWeights(subjectWords(intent));
  const isNarrowed = weights.terms.length > 0;
  const heading = `Finished ${whenOf(intent)}`;
  const all = finishedIn(db, reach, spanNamed(timeOf(intent)), isNarrowed ? MAX_NARROWED : maxSources).map((each) => {
    const words = [each.label, each.who, each.title, each.text].join(' ');
    return foundOf(each, isNarrowed ? similarityOf(weights, words) : 1, heading);
  });
  let found = all.filter(({ score }) => score > 0).sort((a, b) => b.score - a.score);
  // Whoever asks what shipped gets a list, unless their other words have found something. "Will it rain today?" gets none.
  if (intent.asksNews && !judgedPostId && hits.every(({ score }) => score < MIN_BEST_SCORE)) {
    found = (found.length > 0 ? found : all).map((each) => ({ ...each, score: Math.max(each.score, MIN_BEST_SCORE) }));
  }
  return { found: found.slice(0, maxSources), detail: heading };
}
