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

const FENCED = /(?:^|\n)```([\w+#-]*)\n([\s\S]+?)\n```[ \t]*(?=\n|$)/;

/** Pasted text: what stands between fences is a block of code, the rest is plain. */
export function pastedContent(text: string): JSONContent[] {
  const parts = text.replace(/\r\n?/g, '\n').split(FENCED);
  return parts.flatMap((part, at): JSONContent[] => {
    if (at % 3 === 1) return [];
    if (at % 3 === 2) {
      return [
        { type: 'codeBlock', attrs: { language: parts[at - 1] || null }, content: [{ type: 'text', text: part }] },
      ];
    }
    // The last paragraph stands also when it is empty, so that the caret comes to rest outside the code.
    return part || at === parts.length - 1 ? plainTextContent(at > 0 ? part.slice(1) : part) : [];
  });
}
