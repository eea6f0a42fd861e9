import type { ChatMessage } from '../../common/chat';
import { isEditTool } from '../../main/worker/events/edit-diffs';

/** Two hashes of 32 bits each, whose sums stay exact over two million lines. */
const FACTORS = [0x01000193, 0x5bd1e995] as const;

/** Goes on from the hash of what stands before the text. */
function hash(text: string, factor: number, before: number): number {
  let value = before;
  for (let at = 0; at < text.length; at++) {
    value = Math.imul(value ^ text.charCodeAt(at), factor);
    value ^= value >>> 15;
  }
  return value >>> 0;
}

/**
 * What an edit has done to its file, as a number: the hashes of the lines that came, less those that went. The numbers of
 * several edits add up to zero where these have put each other back, so nobody needs to read their diffs again. Null for
 * what is no edit or was reverted, and empty where the lines aren't known.
 */
export function editLines({ status, toolName, diffPatch, reverted }: ChatMessage, path: string | null): string | null {
  if (path === null || status !== 'done' || reverted || !isEditTool(toolName ?? '')) return null;
  if (!diffPatch) return '';
  const [a, b] = FACTORS;
  const file = [hash(`${path}\n`, a, a), hash(`${path}\n`, b, b)] as const;
  let [sumA, sumB] = [0, 0];
  let isText = false;
  // Of millions of lines, most aren't worth a text of their own.
  for (let start = 0, end = 0; end >= 0; start = end + 1) {
    end = diffPatch.indexOf('\n', start);
    if (diffPatch.startsWith('@@', start)) isText = true;
    else if (diffPatch.startsWith('diff --git ', start)) isText = false;
    else if (isText && (diffPatch[start] === '+' || diffPatch[start] === '-')) {
      const [sign, text] = [diffPatch[start] === '+' ? 1 : -1, diffPatch.slice(start + 1, end < 0 ? undefined : end)];
      sumA += sign * hash(text, a, file[0]);
      sumB += sign * hash(text, b, file[1]);
    }
  }
  return String((BigInt(sumA) << 64n) + BigInt(sumB));
}

/** What several edits come to. */
export const sumOfEdits = (edits: Iterable<string>): bigint => [...edits].reduce((sum, each) => sum + BigInt(each), 0n);
