import { defineConfig } from 'vite';

/** The Node programs in one go: what they share is bundled once. */
export default defineConfig({
  build: {
    outDir: 'dist/node',
    emptyOutDir: true,
    target: 'node20',
    ssr: true,
    minify: false,
    sourcemap: true,
    reportCompressedSize: false,
    rollupOptions: {
      input: {
        host: 'src/main/index.ts',
        server: 'src/server/index.ts',
        'hosted-worker': 'src/server/hosted/worker-process.ts',
        'markdown-worker': 'src/server/docs/page/markdown-worker.mjs',
      },
      output: { entryFileNames: '[name].js', chunkFileNames: 'shared/[name]-[hash].js' },
    },
  },
  ssr: { noExternal: true, external: ['better-sqlite3', '@lydell/node-pty'] },
});
