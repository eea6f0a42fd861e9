/**
 * What still goes on when a file's tests are over meets a window or a runner that is gone, and fails the whole run. Its
 * clock, variables and console must not reach the next file either, which may run in the same process.
 */
import { afterAll, vi } from 'vitest';
import * as ownConsole from './console';

Object.assign(console, ownConsole);

afterAll(async () => {
  const { document } = globalThis as { document?: { body: { hasChildNodes(): boolean } } };
  if (document?.body.hasChildNodes()) (await import('@testing-library/react')).cleanup();
  await vi.dynamicImportSettled();
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
  // Each line travels to the runner, which takes a late one for an error.
  for (const level of Object.keys(ownConsole) as (keyof typeof ownConsole)[]) console[level] = () => {};
});
