/*
 * Pins down how a name and a type together decide the way a file is shown, along with size limits,
 * icon tones and the wording of sizes. The cases are mostly those where name and type disagree or
 * one of them is missing.
 */
import { expect, test } from 'vitest';
import { formatBytes } from '../../lib/format-bytes';
import { fileGlyph } from './file-glyph';
import { previewKindForFile, previewSizeLimit } from './file-kind';

// With `text/plain`, `a.csv` stays a table while `a.html` is shown as source: a plain text type
// overrules the name except for CSV and Markdown.
test.each([
  ['a.csv', 'text/plain', 'csv'],
  ['a.md', 'application/octet-stream', 'markdown'],
  ['a.txt', 'image/svg+xml', 'image'],
  ['a.json', 'application/json; charset=utf-8', 'code'],
  ['report', 'TEXT/HTML', 'html'],
  ['a.html', 'text/plain', 'code'],
  ['a.zip', undefined, 'download'],
  ['LICENSE', '', 'code'],
  ['a.bin', 'application/vnd.api+json', 'code'],
  ['a.xlsx', 'application/zip', 'spreadsheet'],
])('%s of type %s is shown as %s', (name, mime, kind) => {
  expect(previewKindForFile(name, mime)).toBe(kind);
});

test('the largest files that are shown', () => {
  expect((['markdown', 'csv', 'image', 'html'] as const).map(previewSizeLimit)).toEqual([1.5e6, 1.5e6, 2e7, 2e7]);
});

test.each([
  ['package-lock.json', 'subtle'],
  ['.npmrc', 'subtle'],
  ['README.md', 'accent'],
  ['README.markdown', 'subtle'],
  ['Dockerfile', 'success'],
  ['a.vue', 'success'],
  ['a.unknown', 'subtle'],
])('%s has a mark in the tone %s', (name, tone) => {
  expect(fileGlyph(name).tone).toBe(tone);
});

test('sizes', () => {
  // NaN and 0 give no text. One byte below a megabyte still counts in KB and rounds up to "1024.0
  // KB".
  const sizes = [Number.NaN, 0, 512, 1536, 1024 * 1024 - 1, 1.5 * 1024 * 1024];
  expect(sizes.map((size) => formatBytes(size))).toEqual(['', '', '512 B', '1.5 KB', '1024.0 KB', '1.5 MB']);
});
