/*
 * Gives `checkLayers` small sets of files from memory and looks for the sentence that each fault
 * should bring. The real sources aren't checked here; only the order in CONTRIBUTING.md is
 * compared with the real `LAYERS`.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { checkLayers, LAYERS } from './layers.mjs';

/**
 * Puts `src/` before each path and joins the problems, so an empty result means that nothing was
 * refused.
 */
const check = (files: Record<string, string>): string =>
  checkLayers(new Map(Object.entries(files).map(([path, text]) => [`src/${path}`, text]))).join('\n');

// Imported files must be listed even when empty, since an import that leads to no listed file is
// skipped. In the circle no file imports its way back to itself: a leads to b and d to c, and only
// the folders x and y close it.
test.each<[string, Record<string, string>, RegExp]>([
  ['upwards', { 'renderer/kit/a.ts': "import type { B } from '../state/b';", 'renderer/state/b.ts': '' }, /lies above/],
  ['sideways', { 'server/keys/a.ts': "export { b } from '../notices/b';", 'server/notices/b.ts': '' }, /share a row/],
  [
    'another screen, from a sub-folder',
    { 'renderer/screens/x/part/a.ts': "import '../../y/b';", 'renderer/screens/y/b.tsx': '' },
    /never import each other/,
  ],
  [
    'a circle of folders through import()',
    {
      'main/x/a.ts': "import { b } from '../y/b';",
      'main/x/c.ts': '',
      'main/y/b.ts': '',
      'main/y/d.ts': "const load = () => import(\n'../x/c'\n);",
    },
    /A circle/,
  ],
  ['a folder without a row', { 'server/new/index.ts': '' }, /has no row/],
  ['a helper of tests', { 'main/a.ts': "import './testing/b';", 'main/testing/b.ts': '' }, /only tests/],
  ['a test', { 'main/a.ts': "import './b.test';", 'main/b.test.ts': '' }, /only tests/],
  ['the host from the worker', { 'main/worker/a.ts': "import '../hub';", 'main/hub.ts': '' }, /only common/],
  ['the server from the pages', { 'renderer/a.ts': "import('../server');", 'server/index.ts': '' }, /only common/],
])('refuses %s', (_name, files, problem) => expect(check(files)).toMatch(problem));

test.each([
  "import '../shell/a.js';",
  "import '../shell';",
  "import '../shell/';",
  'import(`../shell/a`);',
  "import(/* @vite-ignore */ '../shell/a');",
  "import(\n  // Heavy.\n  '../shell/a'\n);",
  "require('../shell/a');",
])('finds the file behind %j', (text) => {
  // `lib` is the lowest row, so any import of `shell` that is found must be refused. A form that
  // the pattern misses would give no problem at all.
  const files = { 'renderer/lib/x.ts': text, 'renderer/shell/a.ts': '', 'renderer/shell/index.tsx': '' };
  expect(check(files)).toMatch(/lies above/);
});

test.each([
  ['Pages', 'src/renderer'],
  ['Server', 'src/server'],
] as const)('CONTRIBUTING.md gives the order that is checked: %s', (title, parent) => {
  const lines = readFileSync(new URL('../CONTRIBUTING.md', import.meta.url), 'utf8').split('\n');
  // A row such as "`a`, `b`" becomes ['a', 'b'], so the names within a row must stand in the same
  // order too.
  const rows = lines.find((line) => line.startsWith(`**${title}:**`))!.split('→');
  expect(rows.map((row) => row.match(/(?<=`)[\w-]+(?=`)/g))).toEqual(LAYERS[parent]);
});

// `dynamic.tsx` leads to `brand` and that to `image.tsx`. If all loose files counted as one node,
// this would be a circle.
test('loose files may stand above and below a sub-folder, and a screen may use its own', () => {
  expect(
    check({
      'renderer/kit/dynamic.tsx': "import './brand/logo';",
      'renderer/kit/brand/logo.tsx': "import '../image';",
      'renderer/kit/image.tsx': '',
      'renderer/screens/x/page.tsx': "import './part/a'; import '../../kit/image';",
      'renderer/screens/x/part/a.ts': '',
    }),
  ).toBe('');
});
