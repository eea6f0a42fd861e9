/** A wait for a condition gives up after a second unless it is told otherwise, and a busy computer may need longer. */
import { vi } from 'vitest';
import { WAIT_MS as timeout } from './limits';

for (const name of ['waitFor', 'waitUntil'] as const) {
  const wait = vi[name] as (check: unknown, options: object) => Promise<never>;
  vi[name] = (check: unknown, options?: number | object) =>
    wait(check, typeof options === 'number' ? { timeout: options } : { timeout, ...options });
}

if ('document' in globalThis) (await import('@testing-library/dom')).configure({ asyncUtilTimeout: timeout });
