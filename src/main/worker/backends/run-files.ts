import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Writes a file that only its owner may read into the run's private folder and answers its path. */
export function writeRunFile(runDir: string, name: string, text: string): string {
  const path = join(runDir, name);
  writeFileSync(path, text, { mode: 0o600 });
  return path;
}
