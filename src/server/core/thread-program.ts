import { existsSync } from 'node:fs';

/**
 * A worker thread's program. It stands beside the file that starts it in the sources, and beside or above that when it
 * was built.
 */
export function threadProgram(name: string, startedBy: string): URL {
  const places = [`./${name}.mjs`, `./${name}.js`, `../${name}.js`].map((path) => new URL(path, startedBy));
  const program = places.find(existsSync);
  if (!program) throw new Error(`The program ${name} is missing.`);
  return program;
}
