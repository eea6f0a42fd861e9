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

const NONE: ReadonlyMap<string, number> = new Map();

async function load(): Promise<Related> {
  const { stems, kinds, pairs } = (await import('./related-words.json')).default;
  const words = stems.split(' ');
  const related = new Map<string, Map<string, number>>();
  function add(word: string, other: string, worth: number): void {
    const others = related.get(word);
    if (others) others.set(other, worth);
    else related.set(word, new Map([[other, worth]]));
  }
  // For each word how many pairs follow, and of each the other word's place with two bits of worth.
  const bytes = Buffer.from(pairs, 'base64');
  let at = 0;
  for (const word of words) {
    for (let left = bytes[at++]!; left > 0; left--, at += 2) {
      const pair = bytes.readUInt16LE(at);
      const other = words[pair >> 2]!;
      add(word, other, WORTH[pair & 3]!);
      add(other, word, WORTH[pair & 3]!);
    }
  }
  const places = new Map(words.map((word, place) => [word, place]));
  return {
    to: (stem) => related.get(stem) ?? NONE,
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
