import { cpSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig, type Plugin } from 'vite';

/** Packages with compiled parts, which no bundle can hold. */
const COMPILED = ['better-sqlite3', '@lydell/node-pty'];
const SOURCES = /\/(deps|src|build\/Release\/(obj|\.deps|test_extension.*)|.*(\.(a|map|ts|mk|gypi?)|Makefile))$/;

/** They come along with what they need themselves, so that the programs run without `node_modules`. */
const withCompiled: Plugin = {
  name: 'with-compiled',
  writeBundle({ dir = '' }) {
    function copy(name: string): void {
      const [from, to] = [join('node_modules', name), join(dir, 'node_modules', name)];
      if (!existsSync(from) || existsSync(to)) return;
      cpSync(from, to, { recursive: true, filter: (file) => !SOURCES.test(file.slice(from.length)) });
      const { dependencies, optionalDependencies } = JSON.parse(readFileSync(join(from, 'package.json'), 'utf8'));
      for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) copy(needed);
    }
    for (const name of COMPILED) copy(name);
  },
};

/** The Node programs in one go: what they share is bundled once. */
export default defineConfig({
  // The packages may lie behind a link.
  resolve: { preserveSymlinks: true },
  plugins: [withCompiled],
  build: {
    target: 'node20',
    ssr: true,
    // So that a stack in the log can be read.
    minify: false,
    sourcemap: true,
    reportCompressedSize: false,
    rollupOptions: {
      input: {
        host: 'src/main/index.ts',
        server: 'src/server/index.ts',
        'hosted-worker': 'src/server/hosted/worker-process.ts',
        'reading-thread': 'src/server/core/reading-thread.mjs',
        'markdown-worker': 'src/server/docs/page/markdown-worker.mjs',
      },
      output: {
        entryFileNames: '[name].js',
        // Beside the programs, so that a module finds them from whichever file it lands in.
        chunkFileNames: '[name]-[hash].js',
      },
    },
  },
  ssr: { noExternal: true, external: COMPILED },
});
