import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { Worker } from 'node:worker_threads';

/** An ordinary doc of the largest size takes under half of it. */
const TIME_LIMIT_MS = 5000;
const MAX_THREADS = 4;

/** The program stands beside this file in the sources, and beside or above it when it was built. */
const PROGRAMS = ['./markdown-worker.mjs', './markdown-worker.js', '../markdown-worker.js'];

let threads = 0;
const waiting: (() => void)[] = [];

async function convert(markdown: string): Promise<string | null> {
  const program = PROGRAMS.map((name) => new URL(name, import.meta.url)).find(existsSync);
  if (!program) throw new Error('The program that formats docs is missing.');
  const worker = new Worker(program, { execArgv: [] });
  try {
    await once(worker, 'message');
    worker.postMessage(markdown);
    const answer = once(worker, 'message', { signal: AbortSignal.timeout(TIME_LIMIT_MS) });
    // Out of time, or the parser has thrown, as it does on a text that is nested too deeply.
    return await answer.then(
      ([html]) => html,
      () => null,
    );
  } finally {
    await worker.on('error', () => {}).terminate();
  }
}

/**
 * GitHub Flavored Markdown as HTML, with the HTML in it escaped; null when that takes too long. Hostile text keeps the
 * parser busy for minutes, so each text gets a worker thread of its own, which can be terminated.
 */
export async function markdownToHtml(markdown: string): Promise<string | null> {
  if (threads === MAX_THREADS) await new Promise<void>((start) => waiting.push(start));
  else threads += 1;
  try {
    return await convert(markdown);
  } finally {
    const next = waiting.shift();
    if (next) next();
    else threads -= 1;
  }
}
