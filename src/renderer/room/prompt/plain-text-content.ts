import type { JSONContent } from '@tiptap/core';

/** Content for text that means nothing but itself: lines belong together until an empty one. */
export function plainTextContent(text: string): JSONContent[] {
  const paragraphs: JSONContent[] = [];
  let lines: JSONContent[] | null = null;
  for (const line of text.replace(/\r\n?/g, '\n').split('\n')) {
    if (!line) {
      paragraphs.push({ type: 'paragraph' });
      lines = null;
      continue;
    }
    if (lines) lines.push({ type: 'hardBreak' });
    else {
      lines = [];
      paragraphs.push({ type: 'paragraph', content: lines });
    }
    lines.push({ type: 'text', text: line });
  }
  return paragraphs;
}
