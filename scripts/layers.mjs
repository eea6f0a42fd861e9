// Checks that imports run one way: between the layers of the pages and of the server, and without a circle of folders.
// Between programs it catches what Biome, which goes by a path's text, can't see. Circles of single files are Biome's.
import { readdirSync, readFileSync } from 'node:fs';
import { join, posix, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

/** From top to bottom. A folder imports only from rows below its own, so not from those that share its row. */
export const LAYERS = {
  'src/renderer': [
    ['shell'],
    ['screens'],
    ['room'],
    ['chat'],
    ['widgets'],
    ['content'],
    ['state'],
    ['kit'],
    ['navigation'],
    ['api'],
    ['lib'],
  ],
  'src/server': [
    ['room-socket', 'site', 'dictation'],
    ['ask'],
    ['issues', 'swarms', 'automations'],
    ['room-agents'],
    ['jobs'],
    ['memory'],
    ['spaces', 'dms'],
    ['agent-workspace', 'skills', 'integrations', 'docs'],
    ['agent-tools'],
    ['approvals', 'uploads'],
    ['rooms'],
    ['github', 'hosted', 'model'],
    ['runs'],
    ['machines'],
    ['accounts', 'keys', 'notices'],
    ['workspaces'],
    ['mail', 'slack', 'pictures', 'masking', 'search'],
    ['core'],
  ],
};

/** Folders whose sub-folders never import each other. */
const SEPARATE = ['src/renderer/screens'];

/** What each program may import besides itself. The first folder that holds a file counts. */
const PROGRAMS = {
  common: [],
  platform: ['common'],
  bridge: ['common'],
  'main/worker': ['common'],
  main: ['common', 'platform'],
  renderer: ['common'],
  server: ['common', 'main/worker'],
};

const isTest = (file) => /\.test\.tsx?$/.test(file);
const isTestHelper = (file) => file.includes('/testing/');
const rowOf = (parent, folder) => LAYERS[parent].findIndex((row) => row.includes(folder));

// Comments may stand before the path, as a bundler's hints do.
const IMPORT =
  /\b(?:from|import\s*\(?|require\(|new URL\()(?:\s|\/\*.*?\*\/|\/\/.*\n)*(['"`])(\.\.?(?:\/[^'"`?\n]*)?)(?:\?[^'"`\n]*)?\1/g;

/** The files that `file` imports: statically, for types or through `import()`. */
function importsOf(file, sources) {
  return [...sources.get(file).matchAll(IMPORT)].flatMap(([, , path]) => {
    // TypeScript takes "x.js" for x.ts.
    const base = posix.join(posix.dirname(file), path).replace(/\/$|\.jsx?$/, '');
    const names = ['', '.ts', '.tsx', '/index.ts', '/index.tsx'].map((end) => base + end);
    return names.find((name) => sources.has(name)) ?? [];
  });
}

/** Where two paths part: their common folder, and the file or sub-folder of it that each lies in. */
function fork(from, to) {
  const [a, b] = [from.split('/'), to.split('/')];
  const depth = a.findIndex((name, i) => name !== b[i]);
  return {
    parent: a.slice(0, depth).join('/'),
    source: a[depth],
    target: b[depth],
    betweenFolders: a.length > depth + 1 && b.length > depth + 1,
    sourceIsFolder: a.length > depth + 1,
  };
}

function forbidden(file, imported) {
  if (isTestHelper(imported) || isTest(imported)) return 'only tests import tests and from testing/';
  const lies = (path) => (folder) => path.startsWith(`src/${folder}/`);
  const program = Object.keys(PROGRAMS).find(lies(file));
  if (!program || [program, ...PROGRAMS[program]].some(lies(imported))) return null;
  return `${program} imports only ${[...PROGRAMS[program], 'its own files'].join(', ')}`;
}

function wrongWay({ parent, source, target, betweenFolders, sourceIsFolder }) {
  if (SEPARATE.includes(parent) && betweenFolders) return `the folders of ${parent} never import each other`;
  if (!LAYERS[parent] || !sourceIsFolder) return null;
  if (!betweenFolders) return `the files directly in ${parent} stand above every layer`;
  const [own, other] = [rowOf(parent, source), rowOf(parent, target)];
  if (own === -1 || other === -1 || other > own) return null;
  return other === own ? `${source} and ${target} share a row` : `${target} lies above ${source}`;
}

/** One circle for each edge that closes one, as the imports that make it. */
function circlesOf(graph) {
  const circles = [];
  const done = new Set();
  const visit = (node, path) => {
    const start = path.findIndex((step) => step.node === node);
    if (start !== -1) return void circles.push(path.slice(start).map((step) => step.by));
    if (done.has(node)) return;
    for (const [next, by] of graph.get(node) ?? []) visit(next, [...path, { node, by }]);
    done.add(node);
  };
  for (const node of graph.keys()) visit(node, []);
  return circles;
}

/** What is wrong with `sources`, a map from each file's path to its text, in sentences. */
export function checkLayers(sources) {
  const problems = new Set();
  // Within a folder each sub-folder is one node and each loose file another; edges join only siblings.
  const graph = new Map();
  for (const file of sources.keys()) {
    if (isTestHelper(file)) continue;
    const [root, program, folder, below] = file.split('/');
    const parent = `${root}/${program}`;
    if (LAYERS[parent] && below && rowOf(parent, folder) === -1) {
      problems.add(`${parent}/${folder} has no row in scripts/layers.mjs.`);
    }
    // A test may stand on everything that it needs to show a fault.
    if (isTest(file)) continue;
    for (const imported of importsOf(file, sources)) {
      if (imported === file) continue;
      const edge = fork(file, imported);
      const fault = forbidden(file, imported) ?? wrongWay(edge);
      if (fault) {
        problems.add(`${file} imports ${imported}: ${fault}.`);
        continue;
      }
      const node = `${edge.parent}/${edge.source}`;
      if (!graph.has(node)) graph.set(node, new Map());
      graph.get(node).set(`${edge.parent}/${edge.target}`, `${file} imports ${imported}`);
    }
  }
  for (const circle of circlesOf(graph)) problems.add(`A circle:\n  ${circle.join('\n  ')}`);
  return [...problems];
}

function readSources(root) {
  const names = readdirSync(join(root, 'src'), { recursive: true }).filter((name) => /\.tsx?$/.test(name));
  return new Map(
    names.map((name) => [`src/${name.replaceAll('\\', '/')}`, readFileSync(join(root, 'src', name), 'utf8')]),
  );
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const problems = checkLayers(readSources(resolve(process.argv[1], '../..')));
  for (const problem of problems) console.error(problem);
  process.exitCode = problems.length === 0 ? 0 : 1;
}
