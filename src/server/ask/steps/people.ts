import { personById } from '../../accounts/people';
import { grouped } from '../../core/grouped';
import { dayOf } from '../../search/words';
import type { Evidence } from '../evidence';
import { type Found, MIN_BEST_SCORE, type Search, type StepResult, skipped, subtitleOf } from '../found';
import { coverageOf } from '../held-words';

const SAME_START = 40;
const [MAX_PEOPLE, MAX_DEEDS] = [3, 3];
/** Of the best hit's score. */
const NEAR_BEST = 0.85;

/** Whoever wrote of a thing has said it, and may not have done it. */
const SAYS =
  /\bwho(?: has| had)? (?:said|wrote|written|suggested|proposed|asked|decided|mentioned|reported|posted|announced|worked|touched|works|noticed|promised)\b/i;

/** The people behind the best of what the other steps found. */
export function peopleStep(
  search: Search,
  question: string,
  hits: Found[],
  weigh: (found: Found) => Evidence[],
): StepResult {
  const {
    ctx: { db },
    intent,
    clock,
    asked,
  } = search;
  if (!intent.asksWho || !intent.asksDoer) return skipped('The question doesn’t ask who did something');
  const worthOf = (found: Found) =>
    found.heading ? found.score : (weigh(found).find(({ isSure }) => isSure)?.coverage ?? 0);
  const least = Math.max(MIN_BEST_SCORE, ...hits.map((found) => NEAR_BEST * worthOf(found)));
  // Who is at work on it stands in the records; texts only speak of it.
  const recorded = hits.filter(({ heading, deed }) => heading && deed?.personId);
  // Who wrote of testers that they skip the dialogues hasn't written those.
  const isOfIt = ({ kind, title }: Found) =>
    kind !== 'memory' || !asked || coverageOf(asked, intent.words, title) >= MIN_BEST_SCORE;
  const said = hits.filter((found) => (SAYS.test(question) && isOfIt(found)) || found.deed?.did.startsWith('had '));
  const best = (recorded.length > 0 ? recorded : said)
    .filter((found) => worthOf(found) >= least && found.deed?.personId)
    .sort((a, b) => worthOf(b) - worthOf(a));
  const found = grouped(best, ({ deed }) => deed!.personId!).flatMap(([id, theirs]): Found[] => {
    const person = personById(db, id);
    if (!person) return [];
    // One request may be a run, a message and a memory.
    const shown = grouped(theirs, ({ deed }) => deed!.what.slice(0, SAME_START))
      .slice(0, MAX_DEEDS)
      .map(([, same]) => same[0]!);
    const at = Math.max(...shown.map((each) => each.at ?? 0));
    const text = shown.map(({ deed, at }) => `${deed!.did} “${deed!.what}” (${dayOf(at!, clock.zone)})`).join('; ');
    return [
      {
        kind: 'person',
        id,
        title: person.name,
        subtitle: subtitleOf(search, 'Last on it', at),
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
