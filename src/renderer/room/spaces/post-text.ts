import { type MentionTarget, segmentMentions } from '../context/mentions';
import { escapeMarkdownText } from '../prompt/markdown-text';

/** No preview needs more of a text, and the patterns below must not meet one of any length. */
const PREVIEW_SOURCE_CHARS = 20_000;

/** Markdown as one line of plain text. */
export const plainPreview = (markdown: string): string =>
  markdown
    .replace(/```[\s\S]*?```/g, ' [code] ')
    .slice(0, PREVIEW_SOURCE_CHARS)
    .replace(/`([^`]*)`/g, '$1')
    .replace(/!\[[^[\]]*\]\([^()]*\)/g, '')
    .replace(/\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replace(/^ {0,3}(?:#{1,6}|>|[-*+]|\d+\.)[ \t]+|^ {0,3}>$/gm, '')
    .replace(/(\*\*|__|~~)(.+?)\1/g, '$2')
    .replace(/(^|\W)[*_]([^\s*_][^*_]*)[*_](?=\W|$)/gm, '$1$2')
    .replace(/[|\s]+/g, ' ')
    .trim();

/** People mean the line breaks that they type, while Markdown joins such lines. */
export function preserveLineBreaks(markdown: string): string {
  let isInFence = false;
  return markdown
    .split('\n')
    .map((line, at, lines) => {
      const isFence = /^\s*(```|~~~)/.test(line);
      if (isFence) isInFence = !isInFence;
      // A backslash at the end is a break already.
      const breaks = !isFence && !isInFence && line.trim() && lines[at + 1]?.trim() && !line.endsWith('\\');
      return breaks ? `${line}  ` : line;
    })
    .join('\n');
}

export interface LinkedTarget extends MentionTarget {
  kind: 'agent' | 'user';
}

/** The text with its mentions as the links that `Markdown` hands to `renderMention`. */
export function linkMentions(markdown: string, targets: readonly LinkedTarget[]): string {
  return segmentMentions(markdown, targets)
    .map((segment, at, all) => {
      // After an exclamation mark the link would be a picture.
      if (segment.kind === 'text') return all[at + 1] ? segment.text.replace(/(?<!\\)!$/, '\\!') : segment.text;
      const { kind, id } = segment.target;
      const label = escapeMarkdownText(segment.text.replace(/\\(?=\W|_)/g, ''), true);
      return `[${label}](mention:${kind}:${encodeURIComponent(id)})`;
    })
    .join('');
}
