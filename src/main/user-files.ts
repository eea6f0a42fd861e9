import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export type UserFiles = ReturnType<typeof userFiles>;

/** The small files of the user-data folder. A write that fails or is cut short leaves the old content in place. */
export function userFiles(folder: string) {
  const settingsPath = (name: string) => join(folder, name);

  const replace = (name: string, text: string, mode: number) => {
    const path = settingsPath(name);
    const unfinished = `${path}.tmp`;
    mkdirSync(folder, { recursive: true });
    rmSync(unfinished, { force: true });
    try {
      writeFileSync(unfinished, text, { flag: 'wx', mode, flush: true });
      renameSync(unfinished, path);
    } catch (error) {
      rmSync(unfinished, { force: true });
      throw error;
    }
  };

  return {
    settingsPath,
    /** Null when the file is missing, unreadable or no JSON. */
    readJson(name: string): unknown {
      try {
        return JSON.parse(readFileSync(settingsPath(name), 'utf8'));
      } catch {
        return null;
      }
    },
    writeJson: (name: string, value: unknown) => replace(name, JSON.stringify(value, null, 2), 0o644),
    /** Only this person may read the file, from its first byte on. */
    writePrivate: (name: string, text: string) => replace(name, text, 0o600),
    remove: (name: string) => rmSync(settingsPath(name), { force: true }),
  };
}
