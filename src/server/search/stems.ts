import Sqlite from 'better-sqlite3';
import { wordsOf } from './words';

export const TOKENIZER = 'porter unicode61 remove_diacritics 2';

const MAX_CACHED = 50_000;
const cache = new Map<string, string>();

/** SQLite shows its stems only through an index, so this is one that holds words for a moment. */
function openStemmer() {
  const db = new Sqlite(':memory:');
  db.exec(`CREATE VIRTUAL TABLE words USING fts5(word, content='', columnsize=0, tokenize='${TOKENIZER}');
    CREATE VIRTUAL TABLE stems USING fts5vocab(words, instance);`);
  const fill = db.prepare('INSERT INTO words (rowid, word) SELECT key, value FROM json_each(?)');
  const read = db.prepare<[], [number, string]>("SELECT doc, group_concat(term, ' ') FROM stems GROUP BY doc").raw();
  const clear = db.prepare("INSERT INTO words (words) VALUES ('delete-all')");
  return db.transaction((words: string[]) => {
    fill.run(JSON.stringify(words));
    const stems = new Map(read.all());
    clear.run();
    return stems;
  });
}

let stemmer: ReturnType<typeof openStemmer> | undefined;

/** One word for each stem, the first that has it: the very stems that the indexes go by. */
export function byStem(words: string[]): Map<string, string> {
  if (cache.size > MAX_CACHED) cache.clear();
  const unknown = [...new Set(words)].filter((word) => !cache.has(word));
  if (unknown.length > 0) {
    stemmer ??= openStemmer();
    const stems = stemmer(unknown);
    for (const [index, word] of unknown.entries()) cache.set(word, stems.get(index) ?? word);
  }
  const found = new Map<string, string>();
  for (const word of words) if (!found.has(cache.get(word)!)) found.set(cache.get(word)!, word);
  return found;
}

const MAX_WORDS = 400;

export const stemsOf = (text: string): Set<string> => new Set([...byStem(wordsOf(text)).keys()].slice(0, MAX_WORDS));

/** How much of two texts is the same, by their stems: from 0 to 1. */
export function likeness(some: Set<string>, others: Set<string>): number {
  const shared = [...some].filter((each) => others.has(each)).length;
  return shared && shared / Math.sqrt(some.size * others.size);
}
