/**
 * What else may be said for a word of everyday English: 91,000 pairs of stems. A script took them from the
 * synonyms of WordNet 3.1 and of Moby's thesaurus, and from how alike the words are used in Wikipedia and news (the GloVe
 * vectors). The licence of WordNet lies beside this and goes along with every copy; the others are in the public domain.
 */

/** By how surely one may stand for the other. */
const WORTH = [0.4, 0.5, 0.6, 0.7];

/** What a word mostly is: a noun, a verb, an adjective or an adverb. */
type Kind = 'n' | 'v' | 'a' | 'r';

export interface Related {
  to(stem: string): ReadonlyMap<string, number>;
  kindOf(stem: string): Kind | undefined;
  isWord(stem: string): boolean;
}

async function load(): Promise<Related> {
  const { stems, kinds, pairs } = (await import('./related-words.json')).default;
  const words = stems.split(' ');
  const places = new Map(words.map((word, place) => [word, place]));
  // For each word how many pairs follow, and of each the other word's place with two bits of worth.
  const bytes = Buffer.from(pairs, 'base64');
  const related = words.map((): number[] => []);
  let at = 0;
  for (const [place, others] of related.entries()) {
    for (let left = bytes[at++]!; left > 0; left--, at += 2) {
      const pair = bytes.readUInt16LE(at);
      others.push(pair);
      related[pair >> 2]!.push((place << 2) | (pair & 3));
    }
  }
  return {
    to: (stem) => new Map(related[places.get(stem) ?? -1]?.map((pair) => [words[pair >> 2]!, WORTH[pair & 3]!])),
    isWord: (stem) => places.has(stem),
    kindOf(stem) {
      const kind = kinds[places.get(stem) ?? -1];
      return kind === '-' ? undefined : (kind as Kind | undefined);
    },
  };
}

let loading: Promise<Related> | undefined;

/** Nobody waits for them who never asks. */
export function relatedWords(): Promise<Related> {
  loading ??= load();
  return loading;
}
