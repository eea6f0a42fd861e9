/** A server for tests of screens. Put `playedJson` in the place of `apiJson` with `vi.mock`. */
import { act } from '@testing-library/react';
import { vi } from 'vitest';

/** What it answers, by method and path without the query. */
export const answers = new Map<string, (body: never) => unknown>();

/** What it was asked, oldest first: method and address with the query, and the body. */
export const requests: [route: string, body: unknown][] = [];

export async function playedJson(address: string, { method = 'GET', body }: { method?: string; body?: never } = {}) {
  requests.push([`${method} ${address}`, body]);
  return answers.get(`${method} ${address.split('?')[0]}`)!(body!);
}

export function serve(route: string, answer: unknown) {
  const handler = vi.fn(async (_body: unknown) => (answer instanceof Error ? Promise.reject(answer) : answer));
  answers.set(route, handler);
  return handler;
}

/** A route that answers when the test says so. */
export function serveLater(route: string) {
  let resolve: (answer: unknown) => void;
  const handler = serve(route, new Promise((given) => (resolve = given)));
  return { handler, answer: (answer: unknown) => act(async () => resolve(answer)) };
}
