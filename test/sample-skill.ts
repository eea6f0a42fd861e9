/** A skill that nobody here wrote: the one that comes with the installed playwright-core. */
import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';

const FOLDER = join(import.meta.dirname, '../node_modules/playwright-core/lib/tools/skills/playwright-cli');

/** Its files by path, each after `prefix`. */
export const sampleSkill = (prefix = ''): Record<string, Buffer> =>
  Object.fromEntries(
    readdirSync(FOLDER, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name))
      .map((file) => [prefix + relative(FOLDER, file), readFileSync(file)]),
  );
