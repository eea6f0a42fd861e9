import { typedText } from '../../../common/markdown-escapes';
import { rowsOf } from '../../content/code/in-pieces';
import { plainText } from '../../content/markdown/plain-words';
import { cardsHeight, cardWords } from '../message/message-cards';
import { spawnedBatches, spawnedCardHeight } from '../message/tools/spawned-issues';
import { captionOf, chatMessageToToolCallEntry, isLive, usedTools } from '../message/tools/tool-call-entry';
import { STEP_HEIGHT } from '../message/tools/tool-calls-section';
import { perMessage } from '../timeline/per-message';
import { type ToolsItem, toolGroupMessages } from '../timeline/timeline';
import { resolveMessageTodos } from '../timeline/todos';
import type { TranscriptRow } from './transcript-rows';

/** What it says, its cards included. */
export const messageText = perMessage((message) => {
  const text = message.role === 'user' ? typedText(message) : plainText(message.content);
  return [text, ...cardWords(message)].join('\n');
});

/** A group is drawn closed unless its agent is at work in it. */
function groupText(item: ToolsItem): string {
  const calls = toolGroupMessages(item);
  const rows = isLive(item.entries) ? calls.map(chatMessageToToolCallEntry) : [];
  const issues = spawnedBatches(item.entries).flatMap(({ batch }) => batch.issues.map(({ title }) => title));
  return [...issues, usedTools(calls.length), ...rows.flatMap((call) => [call.message, captionOf(call)])].join('\n');
}

/** The words of a row that isn't drawn, for the search in the page. */
export function rowText({ item }: Pick<TranscriptRow, 'item'>): string {
  switch (item.type) {
    case 'tools':
      return groupText(item);
    case 'todos':
      return resolveMessageTodos(item.message)
        .map((todo) => todo.content)
        .join('\n');
    default:
      return messageText(item.message);
  }
}

const CHARACTERS_PER_LINE = 115;

/** About how high a message's text will be, in pixels. */
export function textHeight(text: string): number {
  return 21 * (Math.ceil(text.length / CHARACTERS_PER_LINE) + rowsOf(text));
}

/** About how high a row will be, in pixels. */
export function rowHeight({ item, showAvatar, turn, isUnfinished }: TranscriptRow): number {
  const head = showAvatar ? 42 : 8;
  if (item.type === 'tools') {
    const cards = spawnedBatches(item.entries).reduce((sum, { batch }) => sum + spawnedCardHeight(batch), 0);
    return head + cards + 28 + (isLive(item.entries) ? STEP_HEIGHT * item.entries.length : 0);
  }
  if (item.type === 'todos') return head + 56 + 44 * resolveMessageTodos(item.message).length;
  const { id, content, role } = item.message;
  const hasActions = role === 'assistant' && content !== '' && (turn ? turn.lastReplyId === id : !isUnfinished);
  return head + textHeight(content) + cardsHeight(item.message) + (hasActions ? 32 : 0);
}
