import { defineConfig } from 'vite';

/** The bridge runs before a page's own scripts, as one classic script. */
export default defineConfig({
  // The build may work through a link to this folder.
  resolve: { preserveSymlinks: true },
  publicDir: false,
  build: {
    outDir: 'dist/bridge',
    emptyOutDir: true,
    target: 'chrome120',
    reportCompressedSize: false,
    lib: { entry: 'src/bridge/index.ts', formats: ['iife'], name: 'nuvraBridge', fileName: () => 'bridge.js' },
  },
});
