import { expect, it } from 'vitest';
import { normalizeTodoStatus, todoDetail, todosFromToolArgs } from './todos';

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

it('sums up a list', () => {
  const todos = (...statuses: string[]) => todosFromToolArgs(statuses.map((status) => ({ content: 'x', status })));
  expect(todoDetail(todos('active', 'done', 'pending'))).toBe('3 todos · 1 in progress · 1 done · 1 pending');
  expect(todoDetail(todos('cancelled'))).toBe('1 todo · updated');
  expect(todoDetail([])).toBe('Updating todos');
});
