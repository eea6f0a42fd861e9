import { personById } from '../../accounts/people';
import { dayOf } from '../../search/words';
import { type Found, MIN_BEST_SCORE, type Search, type StepResult, skipped, subtitleOf } from '../found';
import { grouped } from '../grouped';

const SAME_START = 40;
const [MAX_PEOPLE, MAX_DEEDS] = [3, 3];
/** Of the best hit's score. */
const NEAR_BEST = 0.6;

/** The people behind the best of what the other steps found. */
export function peopleStep({ ctx: { db }, intent }: Search, hits: Found[]): StepResult {
  if (!intent.asksWho) return skipped('The question doesn’t ask who');
  const least = Math.max(MIN_BEST_SCORE, ...hits.map(({ score }) => NEAR_BEST * score));
  const best = hits.filter(({ score, deed }) => score >= least && deed?.personId).sort((a, b) => b.score - a.score);
  const found = grouped(best, ({ deed }) => deed!.personId!).flatMap(([id, theirs]): Found[] => {
    const person = personById(db, id);
    if (!person) return [];
    // One request may be a run, a message and a memory.
    const shown = grouped(theirs, ({ deed }) => deed!.what.slice(0, SAME_START))
      .slice(0, MAX_DEEDS)
      .map(([, same]) => same[0]!);
    const at = Math.max(...shown.map((each) => each.at ?? 0));
    const text = shown.map(({ deed, at }) => `${deed!.did} “${deed!.what}” (${dayOf(at!)})`).join('; ');
    return [
      {
        kind: 'person',
        id,
        title: person.name,
        subtitle: subtitleOf('Last on it', at),
        href: null,
        at,
        score: shown[0]!.score,
        passages: [{ text }],
        heading: 'The people behind what I found',
        places: shown.flatMap(({ places }) => places),
      },
    ];
  });
  return { found: found.slice(0, MAX_PEOPLE) };
}
