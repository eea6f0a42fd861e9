import { defineConfig } from 'vitest/config';
import { TEST_MS, WAIT_MS } from './test/limits.ts';

const REAL_TOOLS = 'src/**/real-tools.test.ts';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}', 'scripts/**/*.test.ts'],
          exclude: [REAL_TOOLS],
          testTimeout: TEST_MS,
          hookTimeout: TEST_MS,
          setupFiles: ['test/patience.ts', 'test/wind-down.ts', 'test/jsdom-gaps.ts'],
          expect: { poll: { timeout: WAIT_MS } },
        },
      },
      {
        test: {
          name: 'app',
          // These drive the built app in real windows, or the real agent tools.
          include: ['e2e/**/*.test.ts', 'test/*.test.ts', REAL_TOOLS],
          testTimeout: TEST_MS,
          hookTimeout: TEST_MS,
          maxWorkers: 3,
          setupFiles: ['test/patience.ts', 'test/wind-down.ts'],
          expect: { poll: { timeout: WAIT_MS } },
        },
      },
    ],
  },
});
