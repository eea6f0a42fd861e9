import { expect, test } from 'vitest';
import { takeBack } from './take-back';

/** Each letter is a line; a gap between words is a blank one. */
const file = (words: string, end = '\n') => words.replace(/./g, (letter) => letter.trim() + end);

test.each<[what: string, before: string, after: string, now: string, expected: string | null]>([
  ['nothing else happened', 'abc', 'aXc', 'aXc', 'abc'],
  ['others wrote above and below', 'abc', 'aXc', 'PPaXcP', 'PPabcP'],
  ['others wrote right beside it', 'abc', 'aXc', 'aPXPc', 'aPbPc'],
  ['others changed its neighbours', 'abc', 'aXc', 'PXQ', 'PbQ'],
  ['a later edit stays', 'abcd', 'aXcd', 'aXcY', 'abcY'],
  ['an earlier edit stays', 'aXcd', 'aXcY', 'aXcYP', 'aXcdP'],
  ['several places', 'abcdef', 'aXcdYZf', 'PaXcQdYZf', 'PabcQdef'],
  ['a paragraph was added right below a new one', 'ab ', 'ab X ', 'ab X P ', 'ab P '],
  ['a paragraph was added right above a new one', 'ab ', 'ab X ', 'ab P X ', 'ab P '],
  ['a line was added among new ones', 'ab', 'aXYZb', 'aXPYZb', 'aPb'],
  ['only a blank line of it is gone', 'ab', 'aX Yb', 'aXYb', 'ab'],
  ['its lines moved elsewhere', 'abcdef', 'aXcdef', 'defaXc', 'defabc'],
  ['its lines were changed', 'abc', 'aXc', 'aPc', null],
  ['one of its places was changed', 'abcdef', 'aXcdYf', 'aXcdPf', null],
  ['its line is gone, and another block has the same', 'a{b}c{Xb}', 'a{Xb}c{Xb}', 'a{b}c{Xb}', null],
  ['one of two equal lines is gone', 'aXb', 'aXXb', 'aXb', null],
  ['a line was added among replaced ones', 'abc', 'aXYc', 'aXPYc', null],
  ['all of it is gone', 'ab', 'aXb', 'ab', null],
  ['deleted lines come back', 'abcd', 'ad', 'PadP', 'PabcdP'],
  ['deleted lines come back beside the neighbour that is left', 'abc', 'ac', 'Pc', 'Pbc'],
  ['deleted lines come back between two changed neighbours', 'abc', 'ac', 'PQ', 'PbQ'],
  ['somebody has put the deleted lines back', 'abc', 'ac', 'abPc', null],
  ['the place of deleted lines is gone', 'abcd', 'acd', 'P', null],
  ['the whole text was replaced', 'abc', 'XYZ', 'XYZP', 'abcP'],
])('%s', (_, before, after, now, expected) => {
  for (const end of ['\n', '\r\n']) {
    const result = takeBack(file(before, end), file(after, end), file(now, end));
    expect(result).toBe(expected === null ? null : file(expected, end));
  }
});

test.each<[what: string, before: string, after: string, now: string, expected: string | null]>([
  ['no last line end', 'a\nb', 'a\nX', 'P\na\nX', 'P\na\nb'],
  ['a last line end that the edit added', 'a\nb', 'a\nX\n', 'P\na\nX\n', 'P\na\nb'],
  ['lines that somebody added at the end', 'a\nb', 'a\nb\nX\n', 'a\nb\nX\nP\n', 'a\nb\nP\n'],
  ['a line that somebody added after the last one', 'a\nb', 'a\nX', 'a\nX\nP', 'a\nb\nP'],
  ['line ends that the edit changed', 'a\r\nb\r\n', 'a\nX\n', 'a\nX\nP\n', 'a\r\nb\r\nP\n'],
  ['line ends that git changed since', 'a\nb\n', 'a\nX\n', 'P\r\na\r\nX\r\n', 'P\r\na\r\nb\r\n'],
  ['mixed line ends', 'a\r\nb\nc\r\n', 'a\r\nX\nc\r\n', 'P\na\r\nX\nc\r\n', 'P\na\r\nb\nc\r\n'],
  [
    'mixed line ends of which others are now usual',
    'a\r\nb\nc\r\nd',
    'a\r\nb\nX\r\nd',
    'P\na\r\nb\nX\r\nd',
    'P\na\r\nb\nc\r\nd',
  ],
  ['an emptied file', 'a\nb', '', '', 'a\nb'],
  ['an emptied file in which somebody wrote', 'a\n', '', 'P', 'a\nP'],
  ['a binary file as the edit left it', '\0a', '\0b', '\0b', '\0a'],
  ['a binary file that was changed since', '\0a\nb', '\0a\nX', '\0P\nX', null],
])('%s', (_, before, after, now, expected) => {
  expect(takeBack(before, after, now)).toBe(expected);
});
