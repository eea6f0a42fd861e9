import { defineConfig } from 'vitest/config';
import { TEST_MS, WAIT_MS } from './test/limits.ts';

const REAL_TOOLS = 'src/**/real-tools.test.ts';
const SERVER = 'src/server/**/*.test.ts';
/** Tests of the server that mock a module, which other files in the same process would get as well. */
const MOCKING = ['src/server/integrations/outside/address-guard.test.ts'];

const common = {
  testTimeout: TEST_MS,
  hookTimeout: TEST_MS,
  setupFiles: ['test/patience.ts', 'test/wind-down.ts'],
  expect: { poll: { timeout: WAIT_MS } },
  // Workers ask the login shell for its PATH: that of whoever runs the tests may take its time.
  env: { SHELL: '/bin/sh' },
};

export default defineConfig({
  test: {
    // `--changed` runs everything after a change of these, which no test imports.
    forceRerunTriggers: [
      '**/package-lock.json',
      '**/vitest.config.ts',
      ...[...common.setupFiles, 'test/jsdom-gaps.ts'].map((file) => `**/${file}`),
    ],
    projects: [
      {
        test: {
          ...common,
          name: 'unit',
          include: ['src/!(renderer|server)/**/*.test.ts', 'scripts/**/*.test.ts', ...MOCKING],
          exclude: [REAL_TOOLS],
        },
      },
      {
        test: {
          ...common,
          name: 'pages',
          include: ['src/renderer/**/*.test.{ts,tsx}'],
          setupFiles: [...common.setupFiles, 'test/jsdom-gaps.ts'],
          // jsdom takes longer to load than most of these take to run. A process loads it once and gives each file a
          // window and modules of its own.
          pool: 'vmForks',
        },
      },
      {
        test: {
          ...common,
          name: 'server',
          include: [SERVER],
          exclude: [REAL_TOOLS, ...MOCKING],
          // The whole server takes seconds to load, so a process loads it once and runs many files.
          isolate: false,
        },
      },
      {
        test: {
          ...common,
          // What it runs changes by itself, so it is no part of `npm test`.
          name: 'versions',
          include: ['test/versions/*.test.ts'],
          maxWorkers: 1,
          sequence: { groupOrder: 2 },
        },
      },
      {
        test: {
          ...common,
          name: 'app',
          // These drive the built app in real windows, or the real agent tools.
          include: ['e2e/**/*.test.ts', 'test/*.test.ts', REAL_TOOLS],
          maxWorkers: 5,
          // Without one of its own it could not run beside projects with other limits.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
