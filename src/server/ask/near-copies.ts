/** One fact once: what an agent did stands in its reply and in the notes that were learned from it. */
import { byStem } from '../search/stems';
import { wordsOf } from '../search/words';
import type { Found } from './found';

const MIN_WORDS = 3;
const SAME = 0.8;
const MAX_READ = 4000;

/** With which the notes of runs and posts begin. */
const LEAD = /^\d{1,2} \p{L}+ \d{4}: (?:.{1,80}? (?:asked .{1,80}?|wrote): )?/u;

const wordsIn = (text: string) => new Set(byStem(wordsOf(text.slice(0, MAX_READ).replace(LEAD, ''))).keys());

/** A mere "Done." says something only with what it replies to. */
function saidIn({ text, above }: Found): Set<string> {
  const words = wordsIn(text);
  return words.size < MIN_WORDS && above ? wordsIn(`${text}\n${above.text}`) : words;
}

/** Another date, price or number is another fact. */
function isHeldBy(part: Set<string>, whole: Set<string>): boolean {
  const others = [...part].filter((word) => !whole.has(word));
  return others.length <= (1 - SAME) * part.size && !others.some((word) => /\d/.test(word));
}

/** Of two that say the same the first stays, but what was noted gives way to what it was noted of. */
export function withoutCopies(all: Found[]): Found[] {
  const kept: { found: Found; said: Set<string> }[] = [];
  for (const found of all) {
    const said = saidIn(found);
    const at = kept.findIndex((other) => {
      const [less, more] = said.size < other.said.size ? [said, other.said] : [other.said, said];
      const isNote = (found.isLearned || other.found.isLearned) && less.size >= MIN_WORDS;
      return isHeldBy(less, more) && (isNote || isHeldBy(more, less));
    });
    const same = kept[at]?.found;
    if (!same) kept.push({ found, said });
    else if (same.isLearned && !found.isLearned) kept[at] = { found: { ...found, score: same.score }, said };
  }
  return kept.map(({ found }) => found);
}
