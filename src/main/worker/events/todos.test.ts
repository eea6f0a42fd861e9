import { expect, it } from 'vitest';
import { todosFromToolArgs } from '../../../common/todos';
import { todoDetail } from './todos';

it('sums up a list', () => {
  const todos = (...statuses: string[]) => todosFromToolArgs(statuses.map((status) => ({ content: 'x', status })));
  expect(todoDetail(todos('active', 'done', 'pending'))).toBe('3 todos · 1 in progress · 1 done · 1 pending');
  // A cancelled item counts in the total but has no part of its own.
  expect(todoDetail(todos('cancelled'))).toBe('1 todo · updated');
  expect(todoDetail([])).toBe('Updating todos');
});
