import type { TodoItem } from '../../../common/worker';
import { asRecord, asText, bareToolName, firstPresent, isObject, type JsonRecord } from './json';

export function isTodoTool(name: string): boolean {
  return bareToolName(name).includes('todo');
}

/** Tool arguments as a record: a JSON text is parsed, a bare list is taken as a to-do list. */
export function coerceArgsObject(args: unknown): JsonRecord | undefined {
  let value = args;
  if (typeof value === 'string') {
    try {
      value = JSON.parse(value);
    } catch {
      return undefined;
    }
  }
  return Array.isArray(value) ? { todos: value } : asRecord(value);
}

/** The to-do list that a call's arguments carry; empty when they carry none. */
export function todosFromToolArgs(args: unknown): TodoItem[] {
  const record = coerceArgsObject(args);
  const list = record && [record.todos, record.items, record.todo_list].find(Array.isArray);
  if (!list) return [];
  return list.flatMap((entry: unknown, index: number) => {
    if (!isObject(entry)) return [];
    const content = asText(firstPresent(entry, ['content', 'text', 'title', 'description'])).trim();
    if (!content) return [];
    const id = asText(entry.id ?? `todo-${index + 1}`);
    return [{ id, content, status: normalizeTodoStatus(entry.status) }];
  });
}

export function normalizeTodoStatus(raw: unknown): TodoItem['status'] {
  const status = asText(raw)
    .toLowerCase()
    .replace(/[\s-]/g, '_')
    .replace(/^todo_status_/, '');
  switch (status) {
    case 'completed':
    case 'complete':
    case 'done':
      return 'completed';
    case 'in_progress':
    case 'inprogress':
    case 'active':
      return 'in_progress';
    case 'cancelled':
    case 'canceled':
      return 'cancelled';
    default:
      return 'pending';
  }
}

function todoStatusSummary(todos: TodoItem[]): string {
  const count = (status: TodoItem['status']) => todos.filter((todo) => todo.status === status).length;
  const parts = [
    [count('in_progress'), 'in progress'],
    [count('completed'), 'done'],
    [count('pending'), 'pending'],
  ] as const;
  const shown = parts.filter(([n]) => n > 0).map(([n, word]) => `${n} ${word}`);
  return shown.join(' · ') || 'updated';
}

/** What the card of a to-do update says. */
export function todoDetail(todos: TodoItem[]): string {
  if (todos.length === 0) return 'Updating todos';
  return `${todos.length} todo${todos.length === 1 ? '' : 's'} · ${todoStatusSummary(todos)}`;
}
