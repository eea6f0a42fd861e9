import type { ChatMessage } from './chat';

/** Stands for a tab before a line, where Markdown would drop it or make code of the line. */
export const TAB = '\u2001';

/**
 * An escaped sign, a blank that must not be dropped, an address in its brackets, or code up to its end, where a backslash is
 * only itself.
 */
const ESCAPE_OR_CODE = /\\([!-/:-@[-`{-~])|[\u00a0\u2001]|<(https?:\/\/[^\s<>]*)>|(`+)[\s\S]*?(?:(?<!`)\3(?!`)|$)/g;

/**
 * Markdown without the backslashes that keep it from reading a sign as a format: `src/\_\_init\_\_.py` is a path again.
 * `write` says what stands for such a sign.
 */
export const withoutEscapes = (markdown: string, write = (sign: string) => sign): string =>
  markdown.replace(ESCAPE_OR_CODE, (found, sign?: string, address?: string, ticks?: string) => {
    if (sign) return write(sign);
    if (address || ticks) return address ?? found;
    return found === TAB ? '\t' : ' ';
  });

/** What a person wrote as they typed it: a space's composer writes Markdown, that of an agent's chat plain text. */
export const typedText = ({ content, space }: Pick<ChatMessage, 'content' | 'space'>): string =>
  space?.origin === 'space' ? withoutEscapes(content) : content;
