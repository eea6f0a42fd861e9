/*
 * Checks which part of a patch belongs to a path, and which path is read from a part's header
 * lines.
 */
import { expect, test } from 'vitest';
import { extractFilePatch, splitPatch } from './split-patch';

/**
 * The closing line break matters: sections are joined as they are, and a cut is made only where
 * "diff --git " begins a line.
 */
const section = (path: string) => `diff --git a/${path} b/${path}\n--- a/${path}\n+++ b/${path}\n@@ -1 +1 @@\n-a\n+b\n`;

test.each([
  // Both are called README.md: the whole name wins, wherever it stands.
  [['README.md', 'docs/README.md'], 'docs/README.md', 'docs/README.md'],
  [['docs/README.md', 'README.md'], 'README.md', 'README.md'],
  [['src/app/x.c'], 'app/x.c', 'src/app/x.c'],
  [['src/app/x.c'], 'repo/src/app/x.c', 'src/app/x.c'],
  [['src/app/x.c'], 'pp/x.c', null],
  [['src/app/x.c'], '', null],
])('of the changes to %j the path %j names %j', (changed, wanted, found) => {
  expect(extractFilePatch(changed.map(section).join(''), wanted)).toBe(found ? section(found) : '');
});

// The octal pair 303 274 is two bytes of one UTF-8 character, so both must be decoded together. In
// "plan b/notes.md" the name itself holds " b/", and the tab after a name with spaces isn't part
// of it.
test.each([
  ['diff --git a/old.ts b/new.ts\nsimilarity index 100%\nrename from old.ts\nrename to new.ts\n', 'new.ts'],
  ['diff --git a/a.ts "b/\\303\\274.ts"\nrename from a.ts\nrename to "\\303\\274.ts"\n', 'ü.ts'],
  ['diff --git "a/say \\"hi\\"\\t.md" "b/say \\"hi\\"\\t.md"\n', 'say "hi"\t.md'],
  ['diff --git a/plan b/notes.md b/plan b/notes.md\n', 'plan b/notes.md'],
  ['--- a/with space.md\t\n+++ b/with space.md\t\n@@ -1 +1 @@\n', 'with space.md'],
])('the file of %j is %j', (patch, path) => expect(splitPatch(patch)[0]!.path).toBe(path));
