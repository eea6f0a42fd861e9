/** What still goes on when a file's tests are over meets a window or a runner that is gone, and fails the whole run. */
import { afterAll, vi } from 'vitest';

afterAll(async () => {
  const { document } = globalThis as { document?: { body: { hasChildNodes(): boolean } } };
  if (document?.body.hasChildNodes()) (await import('@testing-library/react')).cleanup();
  await vi.dynamicImportSettled();
  // Each line travels to the runner, which takes a late one for an error.
  for (const level of ['debug', 'info', 'log', 'warn', 'error'] as const) console[level] = () => {};
});
