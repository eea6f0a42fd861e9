import { perMessage } from '../timeline/per-message';
import { resolveMessageTodos } from '../timeline/todos';
import { toolCallTitle } from '../timeline/tool-message';
import type { TranscriptRow } from './transcript-rows';

/** Markdown without its marks, near enough to what is drawn for words to be found. */
export const plainText = (markdown: string) =>
  markdown
    .replace(/!?\[([^[\]\n]*)\]\([^()\n]*\)/g, '$1')
    .replace(/^[ \t]*(?:```.*|#{1,6} |> ?|[-*+] )/gm, '')
    .replace(/\*\*|`/g, '');

const messageText = perMessage(({ role, content, docs = [] }) =>
  role === 'user' ? content : [plainText(content), ...docs.map(({ title }) => title)].join('\n'),
);

/** The words of a row that isn't drawn, for the search in the page. */
export function rowText({ item }: Pick<TranscriptRow, 'item'>): string {
  switch (item.type) {
    case 'tools':
      return item.entries.flatMap(({ type, message }) => (type === 'tool' ? toolCallTitle(message) : [])).join('\n');
    case 'todos':
      return resolveMessageTodos(item.message)
        .map((todo) => todo.content)
        .join('\n');
    default:
      return messageText(item.message);
  }
}

const CHARACTERS_PER_LINE = 115;
const DOC_CARD_HEIGHT = 370;

/** About how high a message's text will be, in pixels. */
export function textHeight(text: string): number {
  let lines = Math.ceil(text.length / CHARACTERS_PER_LINE);
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) lines++;
  return 21 * lines;
}

/** About how high a row will be, in pixels. */
export function rowHeight({ item, showAvatar, turn }: TranscriptRow): number {
  const head = showAvatar ? 42 : 8;
  if (item.type === 'tools') return head + 28 * item.entries.length;
  if (item.type === 'todos') return head + 56 + 44 * resolveMessageTodos(item.message).length;
  const { id, content, role, docs = [] } = item.message;
  const hasActions = role === 'assistant' && (!turn || turn.lastReplyId === id);
  return head + textHeight(content) + DOC_CARD_HEIGHT * docs.length + (hasActions ? 32 : 0);
}
