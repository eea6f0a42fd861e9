import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}', 'scripts/**/*.test.ts'],
          testTimeout: 30_000,
          hookTimeout: 60_000,
          setupFiles: ['test/patience.ts', 'test/jsdom-gaps.ts'],
          expect: { poll: { timeout: 20_000 } },
        },
      },
      {
        test: {
          name: 'app',
          // These drive the built app in real windows, or the real agent tools.
          include: ['e2e/**/*.test.ts', 'test/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          maxWorkers: 3,
          setupFiles: ['test/patience.ts'],
          expect: { poll: { timeout: 20_000 } },
        },
      },
    ],
  },
});
