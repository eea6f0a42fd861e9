/** Records and a played server for the tests of the memory screens. */
import { act, fireEvent, screen } from '@testing-library/react';
import { vi } from 'vitest';
import type { MemoryItem, MemoryReceipt } from '../../common/memory';

export const memory = (id: string, more: Partial<MemoryItem> = {}): MemoryItem => ({
  id,
  title: id,
  preview: `About ${id}`,
  kind: 'decision',
  scope: 'shared',
  status: 'active',
  pinned: false,
  source: 'human',
  ingestStatus: 'done',
  usedInRuns: 0,
  createdAt: 1,
  updatedAt: 1,
  ...more,
});

export const receipt = (id: string, more: Partial<MemoryReceipt> = {}): MemoryReceipt => ({
  id,
  runKind: 'room',
  runRef: 'r',
  agentId: 'a',
  createdAt: 1,
  memoryIds: ['m'],
  titles: [`Told in ${id}`],
  tags: ['plove:org:o:room:r'],
  chars: 80,
  stale: false,
  queryHash: 'hash',
  requestIds: [],
  ...more,
});

const answers = new Map<string, unknown>();
/** Every request as "METHOD path" below the workspace "o", with its query, and its body. */
export const requests: [route: string, body?: unknown][] = [];

/** An error is thrown, a function is given the query, and a route without an answer never ends. */
export const serve = (route: string, answer: unknown): void => void answers.set(route, answer);

export function resetServer(): void {
  answers.clear();
  requests.length = 0;
}

/** Stands in for `apiJson`. */
export async function apiJson(address: string, { method = 'GET', body }: { method?: string; body?: unknown } = {}) {
  const route = `${method} ${address.replace('/brain/o', '')}`;
  requests.push(body === undefined ? [route] : [route, body]);
  const [path = '', query] = route.split('?');
  const given = answers.get(path) ?? new Promise(() => {});
  const answer = typeof given === 'function' ? given(new URLSearchParams(query)) : given;
  if (answer instanceof Error) throw answer;
  return answer;
}

export const writes = () => requests.filter(([route]) => !route.startsWith('GET'));

/** With fake timers. */
export const settle = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

export async function press(name: string | RegExp, within: Pick<typeof screen, 'getByRole'> = screen, role = 'button') {
  fireEvent.click(within.getByRole(role, { name }));
  await settle();
}

export const alerts = () => screen.queryAllByRole('alert').map(({ textContent }) => textContent);
