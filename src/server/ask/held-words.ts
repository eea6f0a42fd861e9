/** Which of a question's words a text holds, also written in another way. */
import { byStem } from '../search/stems';
import { wordsOf } from '../search/words';
import type { Asked, Concept, Read } from './asked';

const RUN = /[\p{L}\p{N}\p{M}]+/gu;

const bare = (word: string) => word.replace(/s$/, '');

export function readText(text: string): Read {
  const all = (text.toLowerCase().match(RUN) ?? []).slice(0, 2000);
  const words = new Set(all);
  for (let at = 1; at < all.length; at++) words.add(bare(all[at - 1]! + all[at]!));
  return { stems: byStem(wordsOf(text)), words };
}

/** For finding words again that were quoted, with other marks around them. */
export const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]+/gu, '');

export const stemOf = (word: string): string => byStem([word]).keys().next().value ?? word;

/** Whether one is the other with a letter too many, missing, wrong, or two in each other's place. */
export function isTypoOf(typed: string, word: string): boolean {
  if (Math.abs(typed.length - word.length) > 1 || typed === word) return typed === word;
  let start = 0;
  while (start < typed.length && typed[start] === word[start]) start++;
  const [a, b] = [typed.slice(start), word.slice(start)];
  return (
    a.slice(1) === b.slice(1) ||
    a.slice(1) === b ||
    a === b.slice(1) ||
    (a[0] === b[1] && a[1] === b[0] && a.slice(2) === b.slice(2))
  );
}

/** A short word with another letter is mostly another word. */
export const MIN_TYPO = 5;
const MIN_SHARED = 5;

const MIN_PREFIX = 4;

/** "Production" has the stem of "product", and is another thing. */
const DERIVED = 0.88;
const ENDING = /^(?:\p{L}?(?:ed|ing)|e|es|s|d|y|ies|ied)?$/u;

function isSameWord(a: string, b: string): boolean {
  let shared = 0;
  while (shared < a.length && a[shared] === b[shared]) shared++;
  return ENDING.test(a.slice(shared)) && ENDING.test(b.slice(shared));
}

/** How well a text holds a concept, from 0 to 1. */
export function holds({ word, forms, isKnown, isName, isCut, isWord }: Concept, { stems, words }: Read): number {
  let best = 0;
  // The stem of "ate" is "at", which is in every text.
  const isIn = (form: string) => stems.has(form) || (form.length > 2 && words.has(form));
  for (const [form, worth] of forms) if (worth > best && isIn(form)) best = worth;
  if (words.has(word) || words.has(bare(word))) return 1;
  if (best >= 0.9) return isSameWord(word, stems.get(stemOf(word)) ?? word) ? best : DERIVED;
  if (isCut && [...words].some((other) => other.length > word.length + 2 && other.startsWith(word))) return 0.9;
  if (isName || word.length < MIN_PREFIX) return best;
  const own = stemOf(word);
  // "Stuck" is no slip of "stock".
  const maySlip = !isWord && word.length >= MIN_TYPO;
  for (const stem of stems.keys()) {
    if (stem[0] !== word[0] || stem.length < MIN_PREFIX) continue;
    if (
      !isKnown &&
      (stem.startsWith(word) || (own.length >= MIN_PREFIX && stem.startsWith(own)) || (maySlip && isTypoOf(word, stem)))
    )
      return 0.9;
    const shared = Math.min(stem.length, word.length);
    if (shared >= MIN_SHARED && stem.slice(0, shared) === word.slice(0, shared))
      best = Math.max(best, isKnown ? 0.6 : 0.85);
  }
  const isSlip = !isKnown && maySlip && [...words].some((other) => other[0] === word[0] && isTypoOf(word, other));
  return isSlip ? 0.9 : best;
}

/** How much of these words a text holds, from 0 to 1. */
export function coverageOf({ conceptOf, read }: Asked, words: string[], text: string): number {
  const meant = words.map(conceptOf);
  const total = meant.reduce((sum, { weight }) => sum + weight, 0);
  const held = read(text);
  return total > 0 ? meant.reduce((sum, concept) => sum + concept.weight * holds(concept, held), 0) / total : 0;
}
