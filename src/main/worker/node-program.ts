import { realpathSync } from 'node:fs';

/**
 * The Node that runs this process, by a path that may be stored. Homebrew deletes a version's own folder with the next
 * upgrade, and has a link beside it that always leads to the current one.
 */
export function nodeProgram(running = process.execPath): string {
  const link = running.replace(/\/Cellar\/([^/]+)\/[^/]+\//, '/opt/$1/');
  try {
    return realpathSync(link) === realpathSync(running) ? link : running;
  } catch {
    return running;
  }
}
