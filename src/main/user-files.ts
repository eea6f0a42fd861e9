import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writePrivateFile } from './worker/private-file';

export type UserFiles = ReturnType<typeof userFiles>;

/** The small files of the user-data folder. */
export function userFiles(folder: string) {
  const settingsPath = (name: string) => join(folder, name);
  const write = (name: string, text: string) => void writePrivateFile(folder, name, text, { flush: true });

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
    writeJson: (name: string, value: unknown) => write(name, JSON.stringify(value, null, 2)),
    write,
    remove: (name: string) => rmSync(settingsPath(name), { force: true }),
  };
}
