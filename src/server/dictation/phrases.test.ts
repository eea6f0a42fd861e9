/*
 * Checks where `phraseCutter` cuts, by the lengths of the phrases it hands over. The sound is
 * written in blocks, as it would arrive, and then ended.
 */
import { expect, test } from 'vitest';
import { hum, voice } from '../../../test/stub-transcription';
import { phraseCutter } from './phrases';
import { BYTES_PER_MS } from './speech';

/** The lengths in ms of the phrases that were cut while the sound came, and of those that its end brought. */
function cut(parts: Buffer[]): [number[], number[]] {
  const lengths: number[] = [];
  const cutter = phraseCutter((phrase) => lengths.push(phrase.length / BYTES_PER_MS));
  const sound = Buffer.concat(parts);
  for (let at = 0; at < sound.length; at += 2730) cutter.write(sound.subarray(at, at + 2730));
  // Empties the array that the callback still fills, so what `end` brings is counted apart.
  const meanwhile = lengths.splice(0);
  cutter.end();
  return [meanwhile, lengths];
}

// A margin of 300 ms is kept on each side: 1100 ms of voice give 1700. A word at the very start
// has only the later one, so 300 give 600.
test.each<[string, Buffer[], number[], number[]]>([
  ['a quiet room', [hum(20_000)], [], []],
  ['a loud room', [hum(20_000, 1500)], [], []],
  ['the click of a key', [hum(1000), voice(50), hum(1000)], [], []],
  ['a phrase with its margins', [hum(5000), voice(1100), hum(5000)], [1700], []],
  ['a phrase in a loud room', [hum(1000, 1500), voice(300), hum(1000, 1500)], [900], []],
  ['a word from the very first sample', [voice(300), hum(1000)], [600], []],
  ['a breath within a phrase', [hum(500), voice(700), hum(400), voice(700), hum(1000)], [2400], []],
  ['a second phrase that the stop ends', [hum(500), voice(700), hum(1000), voice(700)], [1300], [1000]],
  ['no pause at all: cut between two syllables', [voice(20_000)], [14_800], [5200]],
])('%s', (_, parts, meanwhile, atEnd) => {
  expect(cut(parts)).toEqual([meanwhile, atEnd]);
});
