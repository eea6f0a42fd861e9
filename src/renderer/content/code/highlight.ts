import { workerQuestions } from '../../lib/ask-worker';
import type { CodeQuestion } from './code.worker';

/** Longer texts stay plain. */
const MAX_HIGHLIGHT_CHARS = 300_000;

/** Colours code and draws diffs beside the page. The answers are HTML, in pieces of whole lines. */
export const askCodeWorker = workerQuestions<CodeQuestion, string[]>(
  () => new Worker(new URL('./code.worker.ts', import.meta.url), { type: 'module' }),
  5000,
);

export async function highlightPieces(text: string, language?: string): Promise<string[] | null> {
  if (!text || text.length > MAX_HIGHLIGHT_CHARS) return null;
  return askCodeWorker({ kind: 'code', text, language });
}

/**
 * The text as HTML with its parts in colour; nothing for empty and for very long text.
 * @public
 */
export async function highlightCode(text: string, language?: string): Promise<string | null> {
  return (await highlightPieces(text, language))?.join('').slice(0, -1) ?? null;
}
