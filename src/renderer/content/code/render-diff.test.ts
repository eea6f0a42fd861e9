/*
 * Checks the HTML strings that splitHighlightedLines, highlightText and renderDiff return, without
 * a DOM. PATCH feeds three of the tests; bare hunks, a picture and a rename bring patches of their
 * own. Where the words count, the tags are stripped first, so escaped characters still show as
 * entities.
 */
import { expect, test } from 'vitest';
import { escapeHtml, splitHighlightedLines } from './code-html';
import { highlightText } from './highlight-text';
import { renderDiff } from './render-diff';

test('a colour that goes on over a line break is closed before it and opened after it', () => {
  const html = '<span class="a">one <span class="b">two\nthree</span>\n</span>&lt;';
  expect(splitHighlightedLines(html)).toEqual([
    '<span class="a">one <span class="b">two</span></span>',
    '<span class="a"><span class="b">three</span></span>',
    '<span class="a"></span>&lt;',
  ]);
  // Empty text is still one line, not none.
  expect(splitHighlightedLines('')).toEqual(['']);
});

test('code is coloured by its language, or by what it looks like; it stays text', () => {
  expect(highlightText('FROM node', 'dockerfile')).toContain('hljs-keyword');
  expect(highlightText('{"a": 1}', 'zig')).toContain('hljs-attr');
  for (const language of ['xml', 'markdown', 'plaintext', 'typescript', undefined]) {
    expect(highlightText('<img src=x onerror=alert(1)>', language)).not.toContain('<img');
  }
});

/**
 * The block comment opens and closes in context lines, with the change between them.
 */
const PATCH = `diff --git a/a.ts b/a.ts
--- a/a.ts
+++ b/a.ts
@@ -1,3 +1,3 @@ <b>
 /* open
-const name = '<i>old</i>';
+const name = '<i>new</i>';
+
 done */
\\ No newline at end of file
`;
const text = (html: string) => html.replace(/<[^>]*>/g, '');

test('the lines of a patch keep their numbers and signs, and their text is never markup', () => {
  const lines = renderDiff(PATCH, 'line-by-line', false);
  expect(lines.map(text)).toEqual([
    '&lt;b&gt;',
    '/* open',
    expect.stringContaining('&lt;i&gt;old&lt;/i&gt;'),
    expect.stringContaining('&lt;i&gt;new&lt;/i&gt;'),
    '\n',
    'done */\\ No newline at end of file',
  ]);
  const numbers = lines.slice(1).map((line) => [...line.matchAll(/data-n="(.*?)"/g)].map(([, n]) => n));
  expect(numbers).toEqual([
    ['1', ''],
    ['2', '−'],
    ['2', '+'],
    ['3', '+'],
    ['4', ''],
  ]);
  // Six characters differ out of 26 + 26, far below the 0.6 from which a pair counts as two
  // separate lines, so the words get marked.
  expect(lines[2]).toMatch(/<mark>old<\/mark>/);
  expect(lines[3]).toMatch(/<mark>new<\/mark>/);
});

test('side by side, a changed line stands beside what became of it', () => {
  const rows = renderDiff(PATCH, 'side-by-side', false).slice(1);
  expect(rows).toHaveLength(4);
  expect(rows[1]).toMatch(/diff-line del.*old.*diff-line add.*new/);
  // An added line without a partner keeps an empty cell on its left, which holds the column.
  expect(rows[2]).toMatch(/^<div class="diff-pair"><div><\/div><div class="diff-line add">/);
});

// Without a scope the first hunk gets no heading, a later one gets "⋯", and "f()" takes the place
// of that sign.
test.each([
  [
    'bare hunks, as some tools send them',
    '@@ -1 +1 @@\n-a\n+b\n@@ -9 +9 @@\n-c\n@@ -20 +19 @@ f()\n+d\n',
    ['a', 'b', '⋯', 'c', 'f()', 'd'],
  ],
  ['a picture', 'diff --git a/a.png b/a.png\nindex 1..2\nBinary files a/a.png and b/a.png differ\n', ['Binary file']],
  [
    'a renamed file',
    'diff --git a/a b/b\nsimilarity index 100%\nrename from a\nrename to b\n',
    ['File without changes'],
  ],
])('%s', (_, patch, lines) => {
  expect(renderDiff(patch, 'line-by-line', false).map(text)).toEqual(lines);
});

test('several files are told apart by their names', () => {
  const two = PATCH + PATCH.replaceAll('a.ts', '<b>.ts');
  const names = renderDiff(two, 'line-by-line', false).filter((line) => line.includes('diff-file'));
  expect(names.map(text)).toEqual(['a.ts', escapeHtml('<b>.ts')]);
});
