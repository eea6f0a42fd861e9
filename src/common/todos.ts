/** To-do lists as agent tools write them: every tool names their parts differently. */
import { isRecord, type JsonRecord, parseJson } from './json-record';
import type { TodoItem } from './worker';

const asText = (value: unknown) => (typeof value === 'object' ? '' : String(value));

export function normalizeTodoStatus(raw: unknown): TodoItem['status'] {
  const status = asText(raw ?? 'pending')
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

/** Tool arguments as a record: a JSON text is parsed, a bare list is taken as a to-do list. */
export function coerceArgsObject(args: unknown): JsonRecord | undefined {
  const value = typeof args === 'string' ? parseJson(args) : args;
  if (Array.isArray(value)) return { todos: value };
  return isRecord(value) ? value : undefined;
}

/** The to-do list that a call's arguments carry; empty when they carry none. */
export function todosFromToolArgs(args: unknown): TodoItem[] {
  const record = coerceArgsObject(args);
  const list = record && [record.todos, record.items, record.todo_list].find(Array.isArray);
  if (!list) return [];
  return list.flatMap((entry: unknown, index: number) => {
    if (!isRecord(entry)) return [];
    const content = asText(entry.content ?? entry.text ?? entry.title ?? entry.description ?? '').trim();
    if (!content) return [];
    return [{ id: asText(entry.id ?? `todo-${index + 1}`), content, status: normalizeTodoStatus(entry.status) }];
  });
}
