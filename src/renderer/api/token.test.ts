import { beforeEach, expect, it, vi } from 'vitest';
import { setTokenGetter, tokenExpiresAt, waitForAuthToken } from './token';

const NOW = 1_700_000_000_000;
const jwt = (claims: object) =>
  `h.${btoa(JSON.stringify(claims)).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')}.s`;

beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  return () => vi.useRealTimers();
});

it.each([
  ['a web token', jwt({ exp: NOW / 1000 + 600, name: 'ÿ?>' }), 600_000],
  ['a plain text', 'opaque', 60_000],
  ['a broken middle part', 'a.%%%.c', 60_000],
  ['an expiry that is no number', jwt({ exp: 'soon' }), 60_000],
])('reads the expiry of %s', (_name, token, ahead) => {
  expect(tokenExpiresAt(token)).toBe(NOW + ahead);
});

it('asks once for all who want the token at the same time, and again when it is about to expire', async () => {
  const getter = vi.fn(async () => jwt({ exp: NOW / 1000 + 600 }));
  setTokenGetter(getter);
  await Promise.all(Array.from({ length: 20 }, () => waitForAuthToken()));
  expect(getter).toHaveBeenCalledTimes(1);
  vi.setSystemTime(NOW + 571_000);
  await waitForAuthToken();
  expect(getter).toHaveBeenCalledTimes(2);
});

it('drops the answer of a source that was replaced meanwhile', async () => {
  let answer = (_token: string) => {};
  setTokenGetter(() => new Promise((resolve) => (answer = resolve)));
  const waiting = waitForAuthToken();
  setTokenGetter(async () => 'of the new person');
  answer('of the former person');
  await vi.advanceTimersByTimeAsync(1000);
  expect(await waiting).toBe('of the new person');
  expect(await waitForAuthToken()).toBe('of the new person');
});

it('gives up after its tries', async () => {
  const getter = vi.fn(async () => null);
  setTokenGetter(getter);
  const waiting = waitForAuthToken();
  await vi.advanceTimersByTimeAsync(2850);
  expect(await waiting).toBeNull();
  expect(getter).toHaveBeenCalledTimes(12);
});
