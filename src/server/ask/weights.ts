/** What the words of a question weigh: the same in all three indexes, by how rare they are. */
import type { Database } from '../core/database';
import { memoryIndex } from '../memory/memory';
import { heldWeight, type Question as IndexQuestion } from '../search/question';
import { counted, ownTexts, phraseOf, prefixOf, type SearchIndex } from '../search/search-index';
import { byStem } from '../search/stems';
import { wordsOf } from '../search/words';
import { messageIndex } from './capture/captured';
import type { Question } from './question';

/** The heaviest first. */
export type Weights = Pick<IndexQuestion, 'terms' | 'fullWeight'>;

/** So many of the rarest words make a full hit. */
const FULL = 3;
const MAX_TERMS = 32;
const MAX_PINNED = 8;
/** What the words of the question before weigh together. */
const BEFORE = 0.2;

const sumOf = (terms: Weights['terms']) => terms.reduce((sum, { weight }) => sum + weight, 0);

/** A word that no text holds weighs nothing. */
export async function weigh(db: Database, orgId: string, question: Question): Promise<Weights> {
  const { words, before, goesOn, pinned = '' } = question;
  const texts = [words.join(' '), before.join(' '), pinned];
  const indexes = await Promise.all(
    [memoryIndex, messageIndex, issueIndex].map((index) => counted(index(db, orgId), texts)),
  );
  const countOf = (phrase: string) => indexes.reduce((sum, { counts }) => sum + (counts!.get(phrase) ?? 0), 0);
  const total = countOf(ownTexts({ orgId }));
  const termsOf = (its: string[], most: number): Weights['terms'] =>
    [...byStem(its)]
      .flatMap(([stem, word]) => {
        const phrase = countOf(phraseOf(word)) > 0 ? phraseOf(word) : prefixOf(word);
        const count = phrase ? countOf(phrase) : 0;
        return phrase && count > 0 ? [{ word, stem, phrase, weight: Math.log((total + 100) / count) }] : [];
      })
      .sort((a, b) => b.weight - a.weight)
      .slice(0, most);

  const ofPinned = termsOf(wordsOf(pinned), MAX_PINNED);
  const terms = termsOf([...words, ...ofPinned.map(({ word }) => word)], MAX_TERMS);
  const earlier = termsOf(before, MAX_TERMS);
  if (terms.length === 0) return { terms: goesOn ? earlier : [], fullWeight: sumOf(earlier.slice(0, FULL)) };
  const fullWeight = sumOf(terms.slice(0, FULL));
  const share = (BEFORE * fullWeight) / Math.max(1, sumOf(earlier));
  const own = new Set(terms.map(({ stem }) => stem));
  const others = earlier.filter(({ stem }) => !own.has(stem)).map((term) => ({ ...term, weight: share * term.weight }));
  return { terms: [...terms, ...others], fullWeight: fullWeight + sumOf(others) };
}

export const issueIndex = (db: Database, orgId: string): SearchIndex => ({ db, table: 'issue_index', orgId });

export const askIndex = (index: SearchIndex, weights: Weights): IndexQuestion => ({
  index,
  neighbours: [],
  ...weights,
});

/** For texts that stand in no index: every word weighs the same. */
export function evenWeights(words: string[]): Weights {
  const terms = [...byStem(words)].map(([stem, word]) => ({ word, stem, phrase: phraseOf(word), weight: 1 }));
  return { terms, fullWeight: Math.min(FULL, terms.length) };
}

/** How much of the question a text holds. The words of what it replies to count half. */
export function shareIn(weights: Weights, text: string, above = ''): number {
  const own = heldWeight(weights, text);
  const held = above ? (own + heldWeight(weights, `${text}\n${above}`)) / 2 : own;
  return weights.fullWeight && Math.min(1, held / weights.fullWeight);
}
