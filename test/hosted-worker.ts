/**
 * Bundles the program of the agents that a server runs itself: read file by file from its sources, each start of it takes
 * seconds. Other tests may be starting the former one, so it is replaced in one step.
 */
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build, type Rolldown } from 'vite';
import type { TestProject } from 'vitest/node';

const PROGRAM = fileURLToPath(new URL('../dist/tests/hosted-worker.js', import.meta.url));

async function bundle(): Promise<void> {
  const { output } = (await build({
    configFile: false,
    logLevel: 'warn',
    build: {
      ssr: 'src/server/hosted/worker-process.ts',
      target: 'node20',
      write: false,
      // Its lines are for a server's log, and would stand among the results of the tests.
      rollupOptions: { output: { codeSplitting: false, banner: 'console.error = () => {};' } },
    },
    ssr: { noExternal: true, external: ['@lydell/node-pty'] },
  })) as Rolldown.RolldownOutput;
  mkdirSync(dirname(PROGRAM), { recursive: true });
  const unfinished = `${PROGRAM}.${process.pid}`;
  writeFileSync(unfinished, output[0].code);
  renameSync(unfinished, PROGRAM);
}

export default async function setup(project: TestProject): Promise<void> {
  await bundle();
  project.onTestsRerun(bundle);
}
