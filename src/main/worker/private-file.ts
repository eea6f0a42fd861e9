import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Writes a file that only its owner may read and answers its path. The folder is made when missing, as private. Whoever
 * reads the file meanwhile finds the former one whole, as half a check would let an agent's call through. That one also
 * stays when the new one can't be written. With `flush` the new one outlasts a power cut.
 */
export function writePrivateFile(folder: string, name: string, text: string, { flush = false } = {}): string {
  const path = join(folder, name);
  const draft = `${path}.${process.pid}`;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    writeFileSync(draft, text, { mode: 0o600, flush });
    renameSync(draft, path);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
  return path;
}
