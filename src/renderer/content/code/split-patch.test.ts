import { expect, test } from 'vitest';
import { extractFilePatch } from './split-patch';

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
