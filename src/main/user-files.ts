import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface UserFiles {
  /** The path of a file in the user-data folder. */
  settingsPath(name: string): string;
  /** Null when the file is missing, unreadable or no JSON. */
  readJson(name: string): unknown;
  writeJson(name: string, value: unknown): void;
  /** Replaces a whole file, which only this person may read from its first byte on. */
  writePrivate(name: string, text: string): void;
  remove(name: string): void;
}

/** The small files of the user-data folder. A write that fails or is cut short leaves the old content in place. */
export function userFiles(folder: string): UserFiles {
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
    readJson(name) {
      try {
        return JSON.parse(readFileSync(settingsPath(name), 'utf8'));
      } catch {
        return null;
      }
    },
    writeJson: (name, value) => replace(name, JSON.stringify(value, null, 2), 0o644),
    writePrivate: (name, text) => replace(name, text, 0o600),
    remove: (name) => rmSync(settingsPath(name), { force: true }),
  };
}
