/**
 * How near two texts are in what they mean, also where they share no word. Each word and phrase has its place in a table,
 * and a text lies where its words lie together. A script fitted the table to the vectors of a sentence encoder for many
 * thousands of sentences, and then to which text answers which question in some forty made-up teams. The encoder's licence
 * lies beside it and goes along with every copy.
 */
import { sentencesOf } from '../search/passages';
import { byStem } from '../search/stems';
import { stemOf } from './held-words';

export type Meaning = Float32Array;

const RUN = /[a-z]+|\d+/g;
const NUMBER = '0';
const MAX_RUNS = 200;
const MAX_SENTENCES = 8;
const MAX_TEXT = 12_000;
const WORD = /\p{L}+/gu;
const MAX_STEMS = 20_000;

export interface Meanings {
  /** Of other languages the table has a few words, which mean something else there. */
  isReadable(text: string): boolean;
  meaningOf(text: string): Meaning;
  /** Those of a text as a whole and of its sentences, each with its title. */
  meaningsOf(title: string, text: string): Meaning[];
}

async function load(): Promise<Meanings> {
  const { entries, size, scales, places } = (await import('./word-meanings.json')).default;
  const steps = new Int8Array(Buffer.from(places, 'base64'));
  const scaleOf = new Float32Array(Uint8Array.from(Buffer.from(scales, 'base64')).buffer);
  const known = new Map(entries.split(',').map((entry, at) => [entry, at]));

  const stems = new Map<string, string>();
  function stemIn(run: string): string {
    const stem = stems.get(run) ?? (/^\d/.test(run) ? NUMBER : stemOf(run));
    if (stems.size > MAX_STEMS) stems.clear();
    stems.set(run, stem);
    return stem;
  }

  function meaningOf(text: string): Meaning {
    const meaning = new Float32Array(size);
    function add(entry: string): void {
      const at = known.get(entry);
      if (at === undefined) return;
      const scale = scaleOf[at]!;
      for (let each = 0, step = at * size; each < size; each++, step++) meaning[each]! += scale * steps[step]!;
    }
    const runs = text.toLowerCase().match(RUN)?.slice(0, MAX_RUNS) ?? [];
    // Together they are stemmed much faster.
    byStem(runs.filter((run) => !stems.has(run)));
    let before: string | undefined;
    for (const run of runs) {
      const stem = stemIn(run);
      add(stem);
      if (before) add(`${before} ${stem}`);
      before = stem;
    }
    let length = 0;
    for (const each of meaning) length += each * each;
    length = Math.sqrt(length) || 1;
    for (let each = 0; each < size; each++) meaning[each]! /= length;
    return meaning;
  }
  function isReadable(text: string): boolean {
    const words = text.toLowerCase().match(WORD)?.slice(0, MAX_RUNS) ?? [];
    // The stem of "téléphone" is that of "telephone".
    const unknown = words.filter((word) => /[^a-z]/.test(word) || !known.has(stemIn(word))).length;
    return unknown < 2 || unknown < words.length / 2;
  }
  function meaningsOf(title: string, text: string): Meaning[] {
    const read = text.slice(0, MAX_TEXT);
    if (!isReadable(`${title} ${read}`)) return [new Float32Array(size)];
    const parts = new Set([read, ...sentencesOf(read).slice(0, MAX_SENTENCES)]);
    return [...parts].map((each) => meaningOf(`${title} ${each}`));
  }
  return { isReadable, meaningOf, meaningsOf };
}

let loading: Promise<Meanings> | undefined;

/** Nobody waits for them who never asks. */
export function wordMeanings(): Promise<Meanings> {
  loading ??= load();
  return loading;
}

/** How near the nearest of them comes, from -1 to 1. */
export function nearness(meant: Meaning, some: Meaning[]): number {
  let nearest = -1;
  for (const one of some) {
    let near = 0;
    for (let each = 0; each < meant.length; each++) near += meant[each]! * one[each]!;
    nearest = Math.max(nearest, near);
  }
  return nearest;
}
