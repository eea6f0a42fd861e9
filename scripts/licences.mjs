// The licence texts of what a package of Nuvra holds: most of it may only be passed on with them.
import { existsSync, readdirSync, readFileSync, realpathSync } from 'node:fs';
import { join } from 'node:path';

const TEXTS = /^(licen[cs]e|copying|notice|third.?party)/i;
/** Needed only to build, yet their own code is in what they build. */
const BUILT_IN = ['node_modules/tailwindcss', 'node_modules/vite', 'node_modules/rolldown'];

function textsIn(folder) {
  const files = readdirSync(folder, { withFileTypes: true }).filter(
    (entry) => entry.isFile() && TEXTS.test(entry.name),
  );
  return files.map(({ name }) => readFileSync(join(folder, name), 'utf8').trim());
}

const MIT = `Permission is hereby granted, free of charge, to any person obtaining a copy of this software and associated documentation files (the "Software"), to deal in the Software without restriction, including without limitation the rights to use, copy, modify, merge, publish, distribute, sublicense, and/or sell copies of the Software, and to permit persons to whom the Software is furnished to do so, subject to the following conditions:

The above copyright notice and this permission notice shall be included in all copies or substantial portions of the Software.

THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR IMPLIED, INCLUDING BUT NOT LIMITED TO THE WARRANTIES OF MERCHANTABILITY, FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE AUTHORS OR COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR OTHERWISE, ARISING FROM, OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE SOFTWARE.`;

/** Of a package without a file for it, what its manifest and its readme say. */
function told(folder, { license, author, repository }) {
  const [by, at] = [author?.name ?? author, repository?.url ?? repository];
  const readme = readdirSync(folder).find((name) => /^readme/i.test(name));
  const section = readme && /^#+ *licen[cs]e\b[\s\S]*/im.exec(readFileSync(join(folder, readme), 'utf8'))?.[0];
  const name = license?.type ?? license;
  const isNamedOnly = name === 'MIT' && !section?.includes('Permission is');
  return [[name, by, at].filter(Boolean).join(', '), section?.trim(), isNamedOnly && MIT].filter(Boolean).join('\n\n');
}

/** The file with the licence of an installed Node: beside its folder `bin`, or where Linux distributions put it. */
export const licenceOfNode = (program) =>
  ['LICENSE', 'share/doc/nodejs/LICENSE', 'share/doc/nodejs/copyright']
    .map((path) => join(realpathSync(program), '../..', path))
    .find(existsSync);

/** One text for all packages, by name. The same licence of several packages stands once, below their names. */
export function licencesIn(root) {
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8'));
  const owners = new Map();
  for (const [path, { dev }] of Object.entries(packages)) {
    const folder = join(root, path);
    // Those for other systems aren't installed.
    if (!path || (dev && !BUILT_IN.includes(path)) || !existsSync(join(folder, 'package.json'))) continue;
    const manifest = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    const text = textsIn(folder).join('\n\n') || told(folder, manifest);
    owners.set(text, [...(owners.get(text) ?? []), `${manifest.name} ${manifest.version}`]);
  }
  return [...owners]
    .map(([text, names]) => `${[...new Set(names)].sort().join('\n')}\n\n${text}\n`)
    .sort()
    .join(`\n${'-'.repeat(80)}\n\n`);
}
