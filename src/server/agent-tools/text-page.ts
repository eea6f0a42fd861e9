import { z } from 'zod';
import { Failure } from '../core/failure';

/** Codex cuts the middle out of answers of about 12,000 characters; the other tools move them into a file. */
export const PAGE_BYTES = 8000;

/** The `offset` argument of a tool that answers in pages. */
export const pageOffset = z
  .number()
  .int()
  .min(0)
  .optional()
  .describe('Where to go on reading, as the end of the previous answer says.');

/**
 * The text from `offset` on as far as it fits into one answer and, while more follows, how to get the rest. `frame` goes
 * around what is from the text.
 */
export function textPage(text: string, offset = 0, frame = (page: string) => page): string {
  if (offset > text.length) throw new Failure(400, `The text ends at offset ${text.length}.`);
  // `encodeInto` stops before the first character that doesn't fit whole.
  const { read } = new TextEncoder().encodeInto(text.slice(offset), new Uint8Array(PAGE_BYTES));
  const end = offset + read;
  const page = frame(text.slice(offset, end));
  return end < text.length ? `${page}\n\n[More follows. Call again with offset ${end}.]` : page;
}
