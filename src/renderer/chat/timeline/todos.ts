/** The to-do lists of agents, read out of the messages of their to-do tools. */
import type { ChatMessage } from '../../../common/chat';
import { normalizeTodoStatus, todosFromToolArgs } from '../../../common/todos';
import type { TodoItem } from '../../../common/worker';
import { perMessage } from './per-message';
import { isTodoTool } from './tool-message';

const JSON_TEXT = String.raw`"([^"\\]*(?:\\.[^"\\]*)*)"`;
const WHOLE_ITEM = new RegExp(
  String.raw`\{\s*"id"\s*:\s*${JSON_TEXT}\s*,\s*"content"\s*:\s*${JSON_TEXT}\s*,\s*"status"\s*:\s*${JSON_TEXT}`,
  'g',
);
const CONTENT_ALONE = new RegExp(String.raw`"content"\s*:\s*${JSON_TEXT}`, 'g');

const unescaped = (text: string) => text.replace(/\\(["\\])/g, '$1').trim();
const looksLikeJson = (text: string) => /^\s*[{[]/.test(text);

/** The items of a list whose JSON was cut off: those that are whole, else at least their texts. */
function todosFromTruncatedContent(content: string): TodoItem[] {
  let count = 0;
  const items = [...content.matchAll(WHOLE_ITEM)].flatMap(([, id, text, status]) => {
    count++;
    const content = unescaped(text!);
    return content ? [{ id: id || `todo-${count}`, content, status: normalizeTodoStatus(status) }] : [];
  });
  if (items.length > 0) return items;
  return [...content.matchAll(CONTENT_ALONE)].flatMap(([, text]) => {
    count++;
    const content = unescaped(text!);
    return content ? [{ id: `todo-${count}`, content, status: 'pending' as const }] : [];
  });
}

export const resolveMessageTodos = perMessage((message): TodoItem[] => {
  if (message.todos?.length) return message.todos;
  const content = message.content.trim();
  if (!looksLikeJson(content) && !content.includes('"todos"')) return [];
  const todos = todosFromToolArgs(content);
  return todos.length > 0 ? todos : todosFromTruncatedContent(content);
});

export const messageHasTodos = perMessage((message): boolean => {
  if (message.todos?.length || (message.toolName && isTodoTool(message.toolName))) return true;
  return looksLikeJson(message.content) && /"todos"\s*:/.test(message.content);
});

export const todoMessages = (messages: readonly ChatMessage[]): ChatMessage[] =>
  messages.filter((message) => message.role === 'tool' && messageHasTodos(message));

/** Each agent's newest list alone, at its place; all other messages stay. `lists` are the `todoMessages` among them. */
export function coalesceTodoMessages(messages: ChatMessage[], lists = todoMessages(messages)): ChatMessage[] {
  const newest = new Map(lists.map((list) => [list.agentId ?? '', list]));
  const old = lists.filter((list) => newest.get(list.agentId ?? '') !== list);
  if (old.length === 0) return messages;
  let next = 0;
  const between = old.map((list) => {
    const from = next;
    next = messages.indexOf(list, from) + 1;
    return messages.slice(from, next - 1);
  });
  return ([] as ChatMessage[]).concat(...between, messages.slice(next));
}

/** The line that sums a list up. */
export function todoSummary(message: ChatMessage): string {
  const todos = resolveMessageTodos(message);
  if (todos.length === 0) return (!looksLikeJson(message.content) && message.content) || 'Updating todos';
  const count = (status: TodoItem['status']) => todos.filter((todo) => todo.status === status).length;
  const active = count('in_progress');
  return `${count('completed')}/${todos.length} complete${active ? ` · ${active} active` : ''}`;
}

/** What stands in place of the items when a list can't be read. */
export const missingTodosText = ({ content }: ChatMessage): string =>
  (!looksLikeJson(content) && content) || 'No todo details available';

export function statusLabel(status: TodoItem['status']): string {
  switch (status) {
    case 'in_progress':
      return 'In progress';
    case 'completed':
      return 'Done';
    case 'cancelled':
      return 'Cancelled';
    default:
      return 'Pending';
  }
}
