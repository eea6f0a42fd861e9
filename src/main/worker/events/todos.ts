/*
 * Recognises to-do tools by name and sums up their list in one line for a card.
 */
import type { TodoItem } from '../../../common/worker';
import { bareToolName } from './json';

export function isTodoTool(name: string): boolean {
  // Matches anywhere in the name, not just at its beginning.
  return bareToolName(name).includes('todo');
}

function todoStatusSummary(todos: TodoItem[]): string {
  const count = (status: TodoItem['status']) => todos.filter((todo) => todo.status === status).length;
  const parts = [
    [count('in_progress'), 'in progress'],
    [count('completed'), 'done'],
    [count('pending'), 'pending'],
  ] as const;
  // Zero counts are left out. Cancelled items have no count here, so a list of nothing else leaves
  // no part and reads `updated`.
  const shown = parts.filter(([n]) => n > 0).map(([n, word]) => `${n} ${word}`);
  return shown.join(' · ') || 'updated';
}

/** What the card of a to-do update says. */
export function todoDetail(todos: TodoItem[]): string {
  if (todos.length === 0) return 'Updating todos';
  return `${todos.length} todo${todos.length === 1 ? '' : 's'} · ${todoStatusSummary(todos)}`;
}
