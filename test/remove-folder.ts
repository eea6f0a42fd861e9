import { rmSync } from 'node:fs';
import { WAIT_MS } from './limits';

/**
 * Removes a folder into which a program that is on its way out may still write. The `maxRetries` of `rmSync` don't help
 * there: they never look again at what the folder holds.
 */
export function removeFolder(path: string): void {
  for (let waited = 0; ; waited += 100) {
    try {
      rmSync(path, { recursive: true, force: true });
      return;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOTEMPTY' || waited > WAIT_MS) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 100);
    }
  }
}
