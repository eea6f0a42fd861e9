import { defineConfig } from 'vitest/config';

const REAL_TOOLS = 'src/**/real-tools.test.ts';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}', 'scripts/**/*.test.ts'],
          exclude: [REAL_TOOLS],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          setupFiles: ['test/patience.ts', 'test/jsdom-gaps.ts'],
          expect: { poll: { timeout: 20_000 } },
        },
      },
      {
        test: {
          name: 'app',
          // These drive the built app in real windows, or the real agent tools.
          include: ['e2e/**/*.test.ts', 'test/*.test.ts', REAL_TOOLS],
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
