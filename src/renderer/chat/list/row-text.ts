import { perMessage } from '../timeline/per-message';
import type { TurnChunk } from '../timeline/timeline';
import { resolveMessageTodos } from '../timeline/todos';
import { toolCallTitle } from '../timeline/tool-message';
import type { TranscriptRow } from './transcript-rows';

/** Markdown without its marks, near enough to what is drawn for words to be found. */
const plainText = (markdown: string) =>
  markdown
    .replace(/!?\[([^[\]\n]*)\]\([^()\n]*\)/g, '$1')
    .replace(/^[ \t]*(?:```.*|#{1,6} |> ?|[-*+] )/gm, '')
    .replace(/\*\*|`/g, '');

const messageText = perMessage(({ role, content }) => (role === 'user' ? content : plainText(content)));

/** The words of a row that isn't drawn, for the search in the page. */
export function rowText(item: TurnChunk): string {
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

/** About how high a row will be, in pixels. */
export function rowHeight({ item, showAvatar, turn }: TranscriptRow): number {
  const head = showAvatar ? 42 : 8;
  if (item.type === 'tools') return head + 28 * item.entries.length;
  if (item.type === 'todos') return head + 56 + 44 * resolveMessageTodos(item.message).length;
  const { id, content, role } = item.message;
  let lines = Math.ceil(content.length / CHARACTERS_PER_LINE);
  for (let at = content.indexOf('\n'); at >= 0; at = content.indexOf('\n', at + 1)) lines++;
  const hasActions = role === 'assistant' && (!turn || turn.lastReplyId === id);
  return head + 21 * lines + (hasActions ? 32 : 0);
}
