import { expect, it } from 'vitest';
import { normalizeTodoStatus, todosFromToolArgs } from './todos';

it('reads a to-do list from any of its forms', () => {
  const second = { id: 'todo-2', content: 'b', status: 'in_progress' };
  const list = [{ content: ' ' }, { text: ' b ', status: 'In Progress' }];
  for (const args of [
    { todos: list },
    { items: list },
    list,
    JSON.stringify(list),
    JSON.stringify({ todo_list: list }),
  ]) {
    expect(todosFromToolArgs(args)).toEqual([second]);
  }
  expect(todosFromToolArgs({ todos: [], items: list })).toEqual([]);
  expect(todosFromToolArgs('not json')).toEqual([]);
});

it.each([
  ['TODO_STATUS_IN-PROGRESS', 'in_progress'],
  ['Done', 'completed'],
  ['canceled', 'cancelled'],
  ['later', 'pending'],
  [undefined, 'pending'],
])('reads the status %j', (raw, status) => {
  expect(normalizeTodoStatus(raw)).toBe(status);
});
