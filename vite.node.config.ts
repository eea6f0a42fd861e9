import { cpSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig, type Plugin } from 'vite';
import { asciiOnly } from './vite.ascii-only';

const UNUSED = [
  '@fastify/ajv-compiler',
  '@fastify/fast-json-stringify-compiler',
  'light-my-request',
  'mime-db',
  'node:http2',
  'pino',
  'semver',
];
const ASKERS = /\/node_modules\/(fastify|mime-types)\//;

/**
 * Fastify asks for these only where it compiles schemas, plays requests, logs, speaks HTTP/2 or takes plugins of others,
 * and the sockets where a request asks for a type of file, but each start would parse them.
 */
const withoutUnused: Plugin = {
  name: 'without-unused',
  enforce: 'pre',
  resolveId: (id, from = '') => (UNUSED.includes(id) && ASKERS.test(from) ? '\0unused' : null),
  load: (id) => (id === '\0unused' ? 'module.exports = {};' : null),
};

/** The database's compiled part lies beside the programs. Its package would look for it, file by file, at each start. */
const DATABASE = 'better_sqlite3.node';
const withDatabase: Plugin = {
  name: 'with-database',
  enforce: 'pre',
  resolveId: (id) => (id === 'bindings' ? '\0database' : id.endsWith(DATABASE) ? { id, external: true } : null),
  load: (id) => (id === '\0database' ? `module.exports = () => require('./${DATABASE}');` : null),
  writeBundle: ({ dir = '' }) =>
    cpSync(join('node_modules/better-sqlite3/build/Release', DATABASE), join(dir, DATABASE)),
};

/**
 * What runs as soon as it is loaded shall be compiled at once. Node 20 sees that by the bracket before a function, but
 * would read an arrow function twice.
 */
const compiledAtOnce = (code: string) => code.replace(/(__commonJSMin\(\()(\(.*?\)) =>/g, '$1function$2');

/**
 * An import of a module of Node's own reads all that it offers, and so loads what is made at its first use: with `http`
 * all of `fetch`, for which each start would wait. `require` takes the module as it is.
 */
function withoutImports(code: string): string {
  const imports = /^import (?:\* as )?([\w$]+)?(?:, )?(\{.*\})? from "(node:.+)";$/gm;
  const changed = code.replace(imports, (_, whole, parts = '', name) =>
    [whole, parts.replaceAll(' as ', ': ')]
      .filter(Boolean)
      .map((names) => `var ${names} = nuvraBuiltIn("${name}");`)
      .join(' '),
  );
  // On the first line, so that the numbers of all lines stay.
  const opening = 'import { createRequire as nuvraCreateRequire } from "node:module"';
  return `${opening}; var nuvraBuiltIn = nuvraCreateRequire(import.meta.url); ${changed}`;
}

const quickStart: Plugin = {
  name: 'quick-start',
  generateBundle(_, bundle) {
    for (const file of Object.values(bundle)) {
      if (file.type === 'chunk') file.code = withoutImports(compiledAtOnce(file.code));
    }
  },
};

/** A package with compiled parts for each system, which no bundle can hold. */
const TERMINALS = '@lydell/node-pty';
const SOURCES = /\/(deps|src|.*(\.(a|map|ts|mk|gypi?)|Makefile))$/;

/** It comes along with what it needs itself, so that the programs run without `node_modules`. */
const withTerminals: Plugin = {
  name: 'with-terminals',
  writeBundle({ dir = '' }) {
    function copy(name: string): void {
      const [from, to] = [join('node_modules', name), join(dir, 'node_modules', name)];
      if (!existsSync(from) || existsSync(to)) return;
      cpSync(from, to, { recursive: true, filter: (file) => !SOURCES.test(file.slice(from.length)) });
      const { dependencies, optionalDependencies } = JSON.parse(readFileSync(join(from, 'package.json'), 'utf8'));
      for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) copy(needed);
    }
    copy(TERMINALS);
  },
};

/**
 * Each file that a program is split into holds up its start, and what two programs share would lie in many. So they are
 * bundled apart, into one folder.
 */
const program = (input: Record<string, string>) => ({
  consumer: 'server' as const,
  resolve: { noExternal: true as const, external: [TERMINALS] },
  build: {
    target: 'node20',
    emptyOutDir: false,
    minify: false,
    sourcemap: true,
    reportCompressedSize: false,
    rollupOptions: {
      input,
      output: {
        entryFileNames: '[name].js',
        // Beside the programs, so that a module finds them from whichever file it lands in.
        chunkFileNames: '[name]-[hash].js',
        // Names stay, so that a stack in the log can be read. Comments are much of what a start would have to parse.
        comments: false,
      },
    },
  },
});

export default defineConfig({
  // The packages may lie behind a link.
  resolve: { preserveSymlinks: true },
  plugins: [withoutUnused, asciiOnly, quickStart, withDatabase, withTerminals],
  environments: {
    host: program({ host: 'src/main/index.ts' }),
    server: program({
      server: 'src/server/index.ts',
      'hosted-worker': 'src/server/hosted/worker-process.ts',
      'reading-thread': 'src/server/core/reading-thread.mjs',
      'markdown-worker': 'src/server/docs/page/markdown-worker.mjs',
    }),
  },
  builder: {
    async buildApp({ build, environments }) {
      for (const name of ['host', 'server']) await build(environments[name]!);
    },
  },
});
