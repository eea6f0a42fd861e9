import { HTML_TAG } from './html-tag';
import { withoutEscapes } from './markdown-escapes';
import { beginning } from './shorten';

/** Some of the patterns below take quadratic time. */
const MAX_READ = 4000;

/** While formats are taken off, an escaped sign waits among the characters for private use. */
const SHELTER = 0xe000;
const shelter = (sign: string) => String.fromCharCode(SHELTER + sign.charCodeAt(0));
const release = (sign: string) => String.fromCharCode(sign.charCodeAt(0) - SHELTER);

const withoutLinks = (text: string) =>
  text
    // An image first: it may stand inside a link.
    .replace(/!\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/\[([^\]]+)\]\([^)]*\)/g, '$1');

const withoutFormats = (text: string) =>
  text
    .replace(/(\*\*|__)(.+?)\1/g, '$2')
    .replace(/(?<=^|[\s(])\*([^\s*](?:[^*]*[^\s*])?)\*(?=[\s).,:;!?]|$)/g, '$1')
    .replace(/~~(.+?)~~/g, '$1')
    .replace(/`([^`]+)`/g, '$1');

/** What a Markdown text says, as plain words on one line. */
export function notificationPreview(markdown: string, max = 200): string {
  // A code block may end beyond what is read.
  const codeBlock = markdown.length > MAX_READ ? /```[\s\S]*?(?:```|$)/g : /```[\s\S]*?```/g;
  const joined = withoutEscapes(markdown.slice(0, MAX_READ), shelter)
    .replace(codeBlock, ' ')
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line && !line.startsWith('|') && !/^[-*_]{3,}$/.test(line))
    .map((line) =>
      line
        .replace(/^#{1,6}\s+/, '')
        .replace(/^> ?/, '')
        .replace(/^(?:[-*+]|\d+[.)])\s+/, '')
        .replace(/^\[[ x]\]\s+/i, ''),
    )
    .join(' ');
  const text = withoutFormats(
    withoutLinks(joined)
      .replace(/<!--.*?-->/g, '')
      .replace(HTML_TAG, ''),
  )
    .replace(/\*\*|`/g, '')
    // The rest of a table that began inside a line.
    .replace(/(?:^|\s)\|.*\|.*$/s, '')
    .replace(/[\ue021-\ue07e]/g, release)
    .replace(/\s+/g, ' ')
    .trim();
  return text.length > max ? `${beginning(text, max - 1).trimEnd()}…` : text;
}

/** A text without the signs of its formats. Unlike a preview it keeps every line and word, those of code too. */
export const withoutMarkdownSigns = (markdown: string): string =>
  markdown.replace(/.+/g, (line) => {
    if (line.length > MAX_READ) return line;
    const text = withoutEscapes(line, shelter)
      .replace(/```(?:\w+(?=\s|$))?/g, '')
      .replace(/`([^`]+)`/g, (_, code: string) => code.replace(/[#*_~[]/g, shelter))
      // Lines may have been joined, which leaves their headings in the middle.
      .replace(/^#{1,6} +|(?<=\s)#{2,6} +/g, '');
    return withoutFormats(withoutLinks(text)).replace(/[\ue021-\ue07e]/g, release);
  });
