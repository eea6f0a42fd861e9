import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Writes a file that only its owner may read and answers its path. The folder is made when missing, as private. Whoever
 * reads the file meanwhile finds the former one whole: half a check would let an agent's call through.
 */
export function writePrivateFile(folder: string, name: string, text: string): string {
  const path = join(folder, name);
  const draft = `${path}.${process.pid}`;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(draft, text, { mode: 0o600 });
  renameSync(draft, path);
  return path;
}
