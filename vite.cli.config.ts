import { copyFileSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { defineConfig, type Plugin } from 'vite';

const PROGRAM = 'nuvra.js';
const TERMINALS = '@lydell/node-pty';
const BLOCK = 512;

/** One file of a tar archive. Written here so that the build needs no `tar` and the same sources give the same bytes. */
function tarEntry(name: string, mode: number, content: Buffer): Buffer {
  const header = Buffer.alloc(BLOCK);
  const octal = (value: number, offset: number, digits: number) =>
    header.write(`${value.toString(8).padStart(digits, '0')}\0`, offset);
  header.write(name);
  octal(mode, 100, 7);
  octal(0, 108, 7);
  octal(0, 116, 7);
  octal(content.length, 124, 11);
  // A fixed day, since tar warns of a date at the very beginning of time.
  octal(Date.UTC(2000, 0, 1) / 1000, 136, 11);
  header.fill(' ', 148, 156).write('0', 156);
  header.write('ustar\x0000', 257);
  const checksum = header.reduce((sum, byte) => sum + byte, 0);
  octal(checksum, 148, 6);
  return Buffer.concat([header, content], BLOCK + Math.ceil(content.length / BLOCK) * BLOCK);
}

/** Leaves what the server hands out: the archive and its installer. */
const packForDownload: Plugin = {
  name: 'pack-for-download',
  writeBundle({ dir = '' }) {
    const { version, dependencies } = JSON.parse(readFileSync('package.json', 'utf8'));
    const manifest = {
      name: 'nuvra-worker',
      version,
      private: true,
      type: 'module',
      bin: { nuvra: PROGRAM },
      dependencies: { [TERMINALS]: dependencies[TERMINALS] },
    };
    const archive = Buffer.concat([
      tarEntry('package.json', 0o644, Buffer.from(JSON.stringify(manifest, null, 2))),
      tarEntry(PROGRAM, 0o755, readFileSync(join(dir, PROGRAM))),
      Buffer.alloc(2 * BLOCK),
    ]);
    writeFileSync(join(dir, 'worker.tar.gz'), gzipSync(archive));
    copyFileSync('src/main/worker/cli/install.sh', join(dir, 'install.sh'));
  },
};

/** The `nuvra` command as one file, without host and server. */
export default defineConfig({
  // The packages may lie behind a link.
  resolve: { preserveSymlinks: true },
  publicDir: false,
  plugins: [packForDownload],
  build: {
    target: 'node20',
    ssr: 'src/main/worker/cli/index.ts',
    minify: false,
    reportCompressedSize: false,
    rollupOptions: { output: { entryFileNames: PROGRAM, banner: '#!/usr/bin/env node', codeSplitting: false } },
  },
  ssr: { noExternal: true, external: [TERMINALS] },
});
