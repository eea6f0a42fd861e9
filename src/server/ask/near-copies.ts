/** One fact once: what an agent did stands in its reply, in the notes that were learned from it, and in the list of runs. */
import { byStem } from '../search/stems';
import { wordsOf } from '../search/words';
import type { Found } from './found';

const MIN_WORDS = 3;
const SAME = 0.8;

/** With which the notes of runs and posts begin. */
const LEAD = /^\d{1,2} \p{L}+ \d{4}: .{1,80}? (?:asked .{1,80}?|wrote): /u;

interface Said {
  words: Set<string>;
  numbers: Set<string>;
}

const known = new WeakMap<Found, Said>();

function saidIn(found: Found): Said {
  const said = known.get(found) ?? readIn(found);
  known.set(found, said);
  return said;
}

function readIn({ title, passages, kind }: Found): Said {
  const texts = passages.map((passage) => passage.text.replace(LEAD, ''));
  const text = [...(kind === 'room' ? [] : [title]), ...texts].join('\n');
  return {
    words: new Set(byStem(wordsOf(text.slice(0, 4000))).keys()),
    numbers: new Set(text.slice(0, 4000).match(/\d+/g)),
  };
}

const shareIn = (part: Set<string>, whole: Set<string>) =>
  part.size === 0 ? 1 : [...part].filter((word) => whole.has(word)).length / part.size;

/** Who tells it best: the people themselves, then the records, then agents, then what was noted of them. */
const rankOf = ({ isLearned, isByAgent, heading }: Found) => (heading ? 0 : isLearned ? 3 : isByAgent ? 2 : 1);

function isCopy(a: Found, b: Found, [ofA, ofB]: [Said, Said]): boolean {
  if (a.id !== null && a.kind === b.kind && a.id === b.id) return true;
  if (a.heading && b.heading) return false;
  const [less, more] = ofA.words.size <= ofB.words.size ? [ofA, ofB] : [ofB, ofA];
  if (less.words.size < MIN_WORDS) return ofA.words.size === ofB.words.size && shareIn(ofA.words, ofB.words) === 1;
  if (shareIn(less.words, more.words) < SAME || shareIn(less.numbers, more.numbers) < 1) return false;
  // Of people's own texts one may hold another and add the reason.
  return a.isLearned || b.isLearned || shareIn(more.words, less.words) >= SAME;
}

/** Without those that say what a better one says, which takes the place of the first. */
export function withoutCopies(all: Found[]): Found[] {
  const kept: { found: Found; said: Said }[] = [];
  for (const found of all) {
    const said = saidIn(found);
    const at = kept.findIndex((other) => isCopy(found, other.found, [said, other.said]));
    const same = kept[at]?.found;
    if (!same) kept.push({ found, said });
    else if (rankOf(found) < rankOf(same)) {
      kept[at] = { found: { ...found, score: Math.max(found.score, same.score) }, said };
    }
  }
  return kept.map(({ found }) => found);
}
