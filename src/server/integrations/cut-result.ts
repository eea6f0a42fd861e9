import { beginning } from '../../common/shorten';
import type { ToolResult } from '../agent-tools/hub';

const MAX_TEXT = 100_000;
const MARKER = `\n[Cut after ${MAX_TEXT} characters. Ask for less.]`;

/** A result with no more text than an agent can take, whether it comes as plain text or as a file's content. */
export function withTextCut(result: ToolResult): ToolResult {
  let left = MAX_TEXT;
  /** Null for a text that lies wholly behind the cut. */
  function cut(text: string): string | null {
    const room = left;
    left -= text.length;
    if (left >= 0) return text;
    // Half a character is no valid JSON to some agent tools.
    return room < 0 ? null : beginning(text, room) + MARKER;
  }
  const content = result.content.flatMap((part): ToolResult['content'] => {
    if (part.type === 'text') {
      const text = cut(part.text);
      return text === null ? [] : [{ ...part, text }];
    }
    if (part.type !== 'resource' || !('text' in part.resource)) return [part];
    const text = cut(part.resource.text);
    return text === null ? [] : [{ ...part, resource: { ...part.resource, text } }];
  });
  if (left >= 0) return result;
  // It repeats the text, and agent tools read it in the text's place.
  const { structuredContent: _, ...rest } = result;
  return { ...rest, content };
}

/** A result with a sentence of ours before it. */
export function withNote({ structuredContent, ...result }: ToolResult, text: string): ToolResult {
  // Agent tools would read it in the place of all text.
  const told = result.content.length > 0 || !structuredContent;
  const content = told ? result.content : [{ type: 'text' as const, text: JSON.stringify(structuredContent) }];
  return { ...result, content: [{ type: 'text', text }, ...content] };
}
