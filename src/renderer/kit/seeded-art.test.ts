/*
 * Pins the pictures made from a seed to exact values, so a change to the hash, the palettes or the
 * shifts fails here.
 */
import { expect, test } from 'vitest';
import { faceArt, hash, tileArt } from './seeded-art';

test('the hash is the published 32-bit FNV-1a', () => {
  expect(hash('a')).toBe(0xe40c292c);
  expect(hash('abc')).toBe(0x1a47e90b);
});

test('a face depends on the trimmed, lower-cased seed only', () => {
  expect(faceArt('  ABC ')).toMatchObject({
    background: '#1E1B4B',
    body: '#A78BFA',
    ink: '#1a1a1a',
    tx: 0,
    ty: 0,
    rotate: 19,
    corner: 18,
    spread: 3,
    mouth: 0,
  });
  // Blank trims to an empty string, which `faceArt` swaps for '?' before hashing.
  expect(faceArt('  ')).toEqual(faceArt('?'));
});

test('a tile takes its letter from the label, else from the seed', () => {
  expect(tileArt('abc')).toEqual({
    background: '#F15BB5',
    circle: '#00BBF9',
    square: '#9B5DE5',
    accent: '#FEE440',
    letter: 'A',
    cx: 12,
    cy: 11,
    turn: 90,
    variant: 2,
  });
  expect(tileArt('abc', ' payments').letter).toBe('P');
  // An empty label still counts as given, because `??` passes over only null and undefined.
  expect(tileArt('abc', '').letter).toBe('');
});
