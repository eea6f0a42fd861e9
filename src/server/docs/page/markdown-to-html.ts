import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { threadProgram } from '../../core/thread-program';

/** An ordinary doc of the largest size takes under half of it. */
const TIME_LIMIT_MS = 5000;
const MAX_THREADS = 4;

let threads = 0;
const waiting: (() => void)[] = [];

async function convert(markdown: string): Promise<string | null> {
  const worker = new Worker(threadProgram('markdown-worker', import.meta.url), { execArgv: [] });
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
