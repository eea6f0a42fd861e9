/** Whether texts say the same, also where only hashes are left of one that was forgotten. */
import { oneLine } from '../../common/shorten';
import { hashCode } from '../core/secrets';
import { likeness, stemsOf } from '../search/stems';

/** A text without what may change in the same words: articles, plurals and signs. */
const plain = (text: string): string =>
  oneLine(text.toLowerCase().replace(/\b(?:an?|the)\b|[.,!](?=\s|$)|(?<=\p{L}{3})s\b/gu, ''));

export const isInSameWords = (one: string, other: string): boolean => plain(one) === plain(other);

/** "One schema" is also "a schema". */
const NUMBER =
  /\d+(?:[.,]\d+)*|\b(?:zero|two|twice|three|four|five|six|seven|eight|nine|ten|eleven|twelve|twenty|thirty|hundred|thousand)\b/g;
const NEGATION = /\b(?:no|not|never|none|nothing|neither|nor|without|cannot)\b|n['’]t\b/;

/** Facts that differ in this differ, however alike their words are: "port 8080" is not "port 9090". */
function signatureOf(text: string): string {
  const read = text.normalize('NFKC').toLowerCase();
  return hashCode(JSON.stringify([[...new Set(read.match(NUMBER))].sort(), +NEGATION.test(read)]));
}

/** Words that no text is found by, though they turn its meaning. */
const TURNS = /^(?:before|after|above|below|off)$/;
const MAX_WORDS = 400;

/** What it takes to know a text again, in hashes. */
export interface Wording {
  signature: string;
  words: Set<string>;
  /** Of words that stand side by side: they begin with a "+". */
  pairs: Set<string>;
}

export const wordingFrom = (signature: string, hashes: string[]): Wording => ({
  signature,
  words: new Set(hashes.filter((hash) => !hash.startsWith('+'))),
  pairs: new Set(hashes.filter((hash) => hash.startsWith('+'))),
});

export function wordingOf(orgId: string, text: string): Wording {
  const said = text
    .normalize('NFKC')
    .toLowerCase()
    .split(/[^\p{L}\p{N}\p{M}]+/u)
    .filter(Boolean)
    .slice(0, MAX_WORDS);
  const hash = (word: string) => hashCode(orgId + word).slice(0, 12);
  return wordingFrom(signatureOf(text), [
    ...[...said.filter((word) => TURNS.test(word)), ...stemsOf(text)].map(hash),
    ...said.slice(1).map((word, at) => `+${hash(`${said[at]} ${word}`)}`),
  ]);
}

/** How alike texts are that may say the same. */
export const SAME = 0.62;

const isWithin = (words: Set<string>, others: Set<string>) => [...words].every((word) => others.has(word));

/**
 * Whether a text says what one of those did. Who finds something out anew tells it in other sentences. Where the sentence of
 * any of them stayed and a word was exchanged, it is another fact: "goes to Dublin" is not "goes to Oslo".
 */
export function saysSame(one: Wording, known: Wording[], isFound: boolean): boolean {
  const alike = known.filter(
    ({ signature, words }) => signature === one.signature && likeness(one.words, words) >= SAME,
  );
  const isInFewerOrMore = ({ words }: Wording) =>
    likeness(one.words, words) >= 0.8 && (isWithin(one.words, words) || isWithin(words, one.words));
  const isToldAnew = ({ pairs }: Wording) => pairs.size > 0 && likeness(one.pairs, pairs) < 0.5;
  return alike.some(isInFewerOrMore) || (isFound && alike.length > 0 && alike.every(isToldAnew));
}
