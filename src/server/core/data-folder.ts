import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import Sqlite from 'better-sqlite3';

/** Another server already works with the data folder, at this address. Others may reach it at `webUrl`. */
export class AlreadyRunning extends Error {
  constructor(
    readonly url: string,
    readonly webUrl: string,
  ) {
    super(`A Nuvra server already runs with this data folder, at ${url}`);
  }
}

const PAUSE_MS = 100;

export interface DataFolder {
  path(name: string): string;
  /** Tells later starts where this server answers, and where others reach it if somebody has said so. */
  announce(url: string, webUrl: string | null): void;
  /** Takes the announcement back; the folder stays ours until `release`. */
  withdraw(): void;
  release(): void;
}

/**
 * Takes the folder for this process alone. The lock goes with the process, however that ends. With `patienceMs` it also
 * waits for one that was just told to end and hasn't heard it yet.
 */
export async function takeDataFolder(dir: string, patienceMs = 0): Promise<DataFolder> {
  mkdirSync(dir, { recursive: true, mode: 0o700 });
  const path = (name: string) => join(dir, name);
  for (let tries = 0; tries < 150; tries++) {
    const lock = new Sqlite(path('lock.db'), { timeout: 0 });
    try {
      lock.exec('BEGIN EXCLUSIVE');
    } catch (error) {
      lock.close();
      if ((error as { code?: string }).code !== 'SQLITE_BUSY') throw error;
      const url = readText(path('running'));
      if (url && tries * PAUSE_MS >= patienceMs) throw new AlreadyRunning(url, readText(path('web-address')));
      // It is still starting, or about to end.
      await sleep(PAUSE_MS);
      continue;
    }
    const withdraw = () => rmSync(path('running'), { force: true });
    withdraw();
    const announce = (url: string, webUrl: string | null) => {
      try {
        // Earlier versions take all of the other file for one address.
        writeFileSync(path('web-address'), webUrl ?? '');
        writeFileSync(path('running'), url);
      } catch (error) {
        // With a full disk, say. Only a second start would have needed it.
        console.error('[server] the address can’t be noted', error);
      }
    };
    return { path, withdraw, announce, release: () => void lock.close() };
  }
  throw new Error(`Another program keeps the data folder ${dir} busy.`);
}

export function readText(file: string): string {
  try {
    return readFileSync(file, 'utf8').trim();
  } catch {
    return '';
  }
}
