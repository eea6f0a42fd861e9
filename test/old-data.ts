/**
 * What an early version of the app and its server wrote when they were used: the databases as dumps, their other files,
 * and in `told.json` what that version answered. People have such folders, so the fixture is never brought up to date.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Sqlite from 'better-sqlite3';
import type { ChatMessage } from '../src/common/chat';
import type { OfflineChat } from '../src/common/desktop';

export interface Told {
  /** When it was written. */
  at: number;
  ids: Record<'orgId' | 'roomId' | 'personal' | 'agentId' | 'hosted' | 'invite', string>;
  tokens: Record<'owner' | 'member' | 'guest' | 'leaver', string>;
  /** A team's machine. */
  builder: { machineId: string; credential: string };
  /** By path, what the owner got. */
  answers: Record<string, object>;
  chats: Record<string, { messages: ChatMessage[]; agents: object[] }>;
  offline: { rooms: Record<string, object[]>; chats: Record<string, OfflineChat | null> };
}

/** When the later version was killed, in the middle of its work. */
export const OLD_WORK_AT = 1798397097800;

/** When "moved-swarm" was. */
export const MOVED_SWARM_AT = 1798531377000;
/** Of the team's machine there. */
export const ATTIC_CREDENTIAL = 'nmc_fusizjh4P3PBbuQ0hoc80y6nlOy60FID';

/**
 * Makes `server` in `folder` as a later version left it: a team with all kinds of work, done by real agents, and killed
 * while some of it was under way. It isn't brought up to date either. "moved-swarm" is of a still later one: a swarm went on
 * on a laptop while what two of its agents had finished waited for the team's machine.
 */
export function writeOldWork(folder: string, name: 'old-work' | 'moved-swarm' = 'old-work'): void {
  const dump = readFileSync(join(import.meta.dirname, 'fixtures', `${name}.sql`), 'utf8');
  mkdirSync(join(folder, 'server'));
  writeFileSync(join(folder, 'server', 'secret.key'), '0'.repeat(64));
  const db = new Sqlite(join(folder, 'server', 'server.db'));
  // It fills the tables behind the search indexes too.
  db.unsafeMode().pragma('foreign_keys = OFF');
  db.exec(dump.replaceAll('{{home}}', folder)).close();
}

const read = (name: string, folder: string, serverUrl: string) =>
  readFileSync(join(import.meta.dirname, 'fixtures', 'old-data', name), 'utf8')
    .replaceAll('{{data}}', join(folder, 'server'))
    .replaceAll('{{checkout}}', 'work/project')
    .replaceAll('{{server}}', serverUrl);

export const oldAnswers = (folder: string, serverUrl: string): Told => JSON.parse(read('told.json', folder, serverUrl));

/** Makes `server`, the server's data folder, and `app`, the host's, in `folder`. */
export function writeOldData(folder: string, serverUrl: string): void {
  const files: Record<string, string | { base64: string }> = JSON.parse(read('files.json', folder, serverUrl));
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), typeof content === 'string' ? content : Buffer.from(content.base64, 'base64'));
  }
  for (const [dump, name] of Object.entries({ 'server.sql': 'server/server.db', 'offline.sql': 'app/offline.db' })) {
    const db = new Sqlite(join(folder, name));
    // A dump has its tables in the order of their names.
    db.pragma('foreign_keys = OFF');
    db.exec(read(dump, folder, serverUrl)).close();
  }
}
