import { MAX_READ, phraseOf, prefixOf, type SearchIndex, weigher } from './search-index';
import { byStem } from './stems';
import { wordsOf } from './words';

interface Term {
  word: string;
  stem: string;
  phrase: string;
  weight: number;
}

export interface Question {
  index: SearchIndex;
  /** Its rarest words that occur at all, the rarest first. */
  terms: Term[];
  /** The words that stand side by side, as phrases. */
  neighbours: [string, string][];
  /** What a text must hold of it to have a similarity of 1. */
  fullWeight: number;
}

const MAX_WORDS = 200;
const MAX_TERMS = 32;

/** Reads any text as a question to one index. */
export function questionOf(index: SearchIndex, text: string): Question {
  const words = wordsOf(text.slice(0, MAX_READ));
  const weigh = weigher(index);
  const weighed = [...byStem([...new Set(words)].slice(0, MAX_WORDS))]
    .map(([stem, word]) => {
      const whole = { word, stem, phrase: phraseOf(word), ...weigh(phraseOf(word)) };
      const prefix = whole.count === 0 && prefixOf(word);
      return prefix ? { word, stem, phrase: prefix, ...weigh(prefix) } : whole;
    })
    .sort((a, b) => b.weight - a.weight);
  const terms = weighed.filter(({ count }) => count > 0).slice(0, MAX_TERMS);

  const phrases = new Map(terms.map(({ word, phrase }) => [word, phrase]));
  const neighbours = new Map<string, [string, string]>();
  for (let at = 1; at < words.length && neighbours.size < MAX_TERMS; at++) {
    const [before, after] = [phrases.get(words[at - 1]!), phrases.get(words[at]!)];
    if (before && after && before !== after) neighbours.set(before + after, [before, after]);
  }
  const fullWeight = weighed.slice(0, 3).reduce((sum, { weight }) => sum + weight, 0);
  return { index, terms, neighbours: [...neighbours.values()], fullWeight };
}

/** The weight of the question's words that a text holds, for one that isn't in the index, such as a sentence. */
export function heldWeight({ terms }: Pick<Question, 'terms'>, text: string): number {
  const held = byStem(wordsOf(text));
  const holds = ({ stem, phrase }: Term) =>
    phrase.endsWith('*') ? [...held.keys()].some((each) => each.startsWith(stem)) : held.has(stem);
  return terms.reduce((sum, term) => sum + (holds(term) ? term.weight : 0), 0);
}
