import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Writes a file that only its owner may read and answers its path. */
export function writePrivateFile(folder: string, name: string, text: string): string {
  const path = join(folder, name);
  writeFileSync(path, text, { mode: 0o600 });
  return path;
}
