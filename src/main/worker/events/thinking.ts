import { isObject, type JsonRecord } from '../../../common/json-record';
import { asText, firstPresent, isBlank } from './json';

const THINKING_PART_TYPES = new Set([
  'thinking',
  'reasoning',
  'redacted_thinking',
  'thinking_delta',
  'reasoning_delta',
]);
const OTHER_PART_TYPES = new Set(['text', 'output_text', 'tool_use', 'tool_result']);
/** Deeper than any tool nests its messages; a hostile line must not exhaust the stack. */
const MAX_DEPTH = 20;

function isThinkingPartType(type: string): boolean {
  return THINKING_PART_TYPES.has(type) || type.endsWith('thinking') || type.endsWith('reasoning');
}

/** The thought in a message, a content part or a list of them; empty when there is none. */
export function extractThinkingText(source: unknown, depth = 0): string {
  if (!isObject(source) || depth > MAX_DEPTH) return '';
  if (Array.isArray(source)) {
    return source
      .map((item) => extractThinkingText(item, depth + 1))
      .filter(Boolean)
      .join(' ');
  }
  const type = asText(firstPresent(source, ['type', 'kind'])).trim();
  if (OTHER_PART_TYPES.has(type)) return '';
  const inMessage = extractThinkingText(source.message, depth + 1);
  if (inMessage) return inMessage;
  if (Array.isArray(source.content)) {
    const inContent = extractThinkingText(source.content, depth + 1);
    if (inContent) return inContent;
  }
  const thinks = isThinkingPartType(type) || Object.hasOwn(source, 'thinking') || Object.hasOwn(source, 'reasoning');
  return thinks ? thinkingFromRecord(source) : '';
}

function thinkingFromRecord(record: JsonRecord): string {
  for (const key of ['thinking', 'reasoning', 'text', 'content']) {
    const value = record[key];
    if (typeof value === 'string' && !isBlank(value)) return value;
  }
  if (!Array.isArray(record.summary)) return '';
  return record.summary
    .map((row) => {
      if (!isObject(row)) return row;
      return typeof row.text === 'string' ? row.text : row.summary;
    })
    .filter((text) => !isBlank(text))
    .join(' ');
}

/** The thought on one line. */
function normalizeThinkingText(text: string): string {
  // Whole runs first: a pattern that looks for the line break inside a run takes quadratic time on a long one.
  const line = text.includes('\n') ? text.replace(/\s+/g, (run) => (run.includes('\n') ? ' ' : run)) : text;
  return line.replace(/[ \t]{2,}/g, ' ');
}

/** The thought so far with a piece or a longer or repeated snapshot of it taken in. */
export function mergeThinkingText(thought: string, incoming: string): string {
  if (!incoming) return thought;
  const chunk = normalizeThinkingText(incoming).trim();
  if (!chunk) return thought;
  const base = normalizeThinkingText(thought).trim();
  if (!base || chunk.startsWith(base)) return chunk;
  return base.startsWith(chunk) ? base : `${base} ${chunk}`;
}
