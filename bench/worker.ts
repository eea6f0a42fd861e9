import { spawn } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentBackendKind } from '../src/main/worker/backend';
import { getBackend } from '../src/main/worker/backends/index';
import { newContext } from '../src/main/worker/fixtures/replay';
import { posixShellQuote } from '../src/main/worker/process';
import { runAgentWithHandle } from '../src/main/worker/run-driver';
import { createStandInHome } from '../test/stand-in-home';

const BYTES = 100e6;
const ROUNDS = 3;
const STARTS = 15;

const RECORDED: [AgentBackendKind, string][] = [
  ['claude-code', 'claude'],
  ['codex', 'codex'],
  ['cursor', 'cursor'],
  ['opencode', 'opencode'],
];

const runs = RECORDED.map(([kind, name]) => {
  const text = readFileSync(new URL(`../src/main/worker/fixtures/${name}.jsonl`, import.meta.url), 'utf8');
  return { kind, lines: text.trimEnd().split('\n'), bytes: text.length };
});

/** Milliseconds that it takes to read every recorded run so often that each tool's lines make up a quarter of the bytes. */
function readAll(bytes: number, normalise: boolean): number {
  const start = performance.now();
  for (const { kind, lines, bytes: once } of runs) {
    for (let read = 0; read < bytes / runs.length; read += once) {
      const backend = getBackend(kind);
      const context = newContext();
      for (const line of lines) {
        const value = JSON.parse(line);
        if (normalise) backend.parseLine(value, context);
      }
    }
  }
  return performance.now() - start;
}

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

async function timed(step: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await step();
  return performance.now() - start;
}

async function startCosts(): Promise<{ alone: number; driven: number }> {
  const home = createStandInHome();
  try {
    const folder = join(home.path, 'work');
    mkdirSync(folder);
    home.program('claude', `echo '{"type":"result","result":"Hello"}'`);
    const alone = () =>
      new Promise((resolve) => {
        const tool = spawn(process.env.SHELL!, ['-lc', ['claude', '-p', 'Hello'].map(posixShellQuote).join(' ')], {
          cwd: folder,
          stdio: ['ignore', 'pipe', 'pipe'],
        });
        tool.stdout.resume();
        tool.stderr.resume();
        tool.once('close', resolve);
      });
    const driven = () =>
      runAgentWithHandle({
        cwd: folder,
        prompt: 'Hello',
        modelId: 'auto',
        backend: 'claude-code',
        onEvent() {},
      }).promise;
    const times: Record<'alone' | 'driven', number[]> = { alone: [], driven: [] };
    for (let n = 0; n < STARTS; n++) {
      times.alone.push(await timed(alone));
      times.driven.push(await timed(driven));
    }
    return { alone: median(times.alone), driven: median(times.driven) };
  } finally {
    home.remove();
  }
}

export async function run(): Promise<{ name: string; value: string; limit?: string; ok?: boolean }[]> {
  readAll(BYTES / 20, true);
  const ratios = Array.from({ length: ROUNDS }, () => {
    const parsing = readAll(BYTES, false);
    return (readAll(BYTES, true) - parsing) / parsing;
  });
  const ratio = median(ratios);
  const { alone, driven } = await startCosts();
  return [
    {
      name: "Normalising 100 MB of the tools' output, against JSON.parse alone",
      value: `${ratio.toFixed(2)} times`,
      limit: '2 times',
      ok: ratio <= 2,
    },
    {
      name: 'Starting a tool through the worker, against its login shell alone',
      value: `${(driven - alone).toFixed(0)} ms more (${(driven / alone).toFixed(1)} times)`,
      limit: '250 ms',
      ok: driven - alone <= 250,
    },
  ];
}
