import { defineConfig } from 'vite';

/** The bridge runs before a page's own scripts, as one classic script. */
export default defineConfig({
  // The packages may lie behind a link.
  resolve: { preserveSymlinks: true },
  publicDir: false,
  build: {
    target: 'chrome120',
    reportCompressedSize: false,
    lib: { entry: 'src/bridge/index.ts', formats: ['iife'], name: 'nuvraBridge', fileName: () => 'bridge.js' },
  },
});
