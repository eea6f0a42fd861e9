import { availableParallelism } from 'node:os';
import { resolve } from 'node:path';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { TEST_MS, WAIT_MS } from './test/limits.ts';

const REAL_TOOLS = 'src/**/real-tools.test.ts';
const SERVER = 'src/server/**/*.test.ts';
/** Tests of the server that mock a module, which other files in the same process would get as well. */
const MOCKING = ['src/server/integrations/outside/address-guard.test.ts'];
/**
 * For tests that start programs: after each start, all memory that the test writes to is copied first. So its new objects
 * get little space to spread in. In megabytes.
 */
const STARTS_PROGRAMS = ['--max-semi-space-size=2'];

/** For tests that run the server from its sources. */
const HOSTED_WORKER = 'test/hosted-worker.ts';

// The tests' git is to hear of none but their own: not of the author's name, nor of a repository whose hook runs them.
for (const name of Object.keys(process.env)) if (name.startsWith('GIT_')) delete process.env[name];

const common = {
  testTimeout: TEST_MS,
  hookTimeout: TEST_MS,
  setupFiles: ['test/patience.ts', 'test/wind-down.ts'],
  expect: { poll: { timeout: WAIT_MS } },
  // Workers ask the login shell for its PATH: that of whoever runs the tests may take its time.
  env: { SHELL: '/bin/sh', GIT_CONFIG_SYSTEM: resolve(import.meta.dirname, 'test/gitconfig') },
};

/** Each of these takes minutes. They begin first, so that the run doesn't end with one of them alone. */
const LONG = [
  'src/server/room-agents/integrate.test.ts',
  'src/server/issues/runner.test.ts',
  'src/server/ends-of-work.test.ts',
  'src/server/jobs/odd-repositories.test.ts',
  'src/server/jobs/odd-colleagues.test.ts',
  'src/server/jobs/closed-laptop.test.ts',
  'src/server/room-agents/odd-sessions.test.ts',
  'src/server/issues/pull-request.test.ts',
  'e2e/every-route.test.ts',
  'e2e/every-route-of-work.test.ts',
  'e2e/swarm-killed.test.ts',
  'e2e/shown-and-done.test.ts',
];

/**
 * A process that has loaded the server goes on with its next file, so these come in one go. The pages' many short files
 * fill the end.
 */
const ORDER = ['server', 'unit', 'pages'];

class LongFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const rank = ({ moduleId, project }: TestSpecification) =>
      LONG.some((file) => moduleId.endsWith(file)) ? -2 : ORDER.indexOf(project.name);
    return (await super.sort(files)).sort((a, b) => rank(a) - rank(b));
  }
}

/** A single worker would run all files of a `vmForks` project in the same window, one among the leftovers of the other. */
const hasOneWorker = process.argv.includes('--maxWorkers=1');

export default defineConfig({
  test: {
    sequence: { sequencer: LongFirst },
    // Many play a fault, which whoever reads its lines takes for a real one.
    silent: 'passed-only',
    experimental: { fsModuleCache: true },
    // Also on a computer with two cores.
    maxWorkers: Math.max(2, availableParallelism() - 1),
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
          execArgv: STARTS_PROGRAMS,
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
          pool: hasOneWorker ? 'forks' : 'vmForks',
        },
      },
      {
        test: {
          ...common,
          name: 'server',
          execArgv: STARTS_PROGRAMS,
          include: [SERVER],
          exclude: [REAL_TOOLS, ...MOCKING],
          globalSetup: HOSTED_WORKER,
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
          execArgv: STARTS_PROGRAMS,
          // These drive the built app in real windows, or the real agent tools.
          include: ['e2e/**/*.test.ts', 'test/*.test.ts', REAL_TOOLS],
          globalSetup: HOSTED_WORKER,
          // Loading what they import costs more than many of them.
          isolate: false,
          maxWorkers: 5,
          // Without one of its own it could not run beside projects with other limits.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
