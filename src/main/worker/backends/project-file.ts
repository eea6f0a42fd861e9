import { createHash, randomUUID } from 'node:crypto';
import {
  chmod,
  lstat,
  mkdir,
  readdir,
  readFile,
  readlink,
  realpath,
  rename,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { homedir, uptime } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { asRecord, compactJson, type JsonRecord } from '../events/json';

/**
 * Some tools take settings only from a file in the person's project. Such a file is changed while runs need it and is
 * put back after the last of them. What it was before lies in a note beside our own data, so that a crash loses
 * nothing: the next start puts it back.
 */

interface Note {
  file: string;
  /** What the person has there: the bytes (base64), the target of a link, or no file at all. */
  before: { data: string; mode: number } | { link: string } | null;
  /** What we wrote last. */
  ours: string;
  /** One entry for each run, of this process and of others: the server runs agents of its own. */
  holders: Holder[];
}

interface Holder {
  id: string;
  pid: number;
  since: number;
}

/** Changes a file of the project for one run; the answer takes the run's hold off it again. */
export async function holdProjectFile(
  path: string,
  change: (text: string | null) => string,
): Promise<() => Promise<void>> {
  const holder: Holder = { id: randomUUID(), pid: process.pid, since: Date.now() };
  await mkdir(dirname(path), { recursive: true });
  const file = join(await realpath(dirname(path)), basename(path));
  const drop = () => release(notePath(file), (held) => held.id !== holder.id);
  await inTurn(async () => {
    const found = await readState(file);
    const now = found && (await readFile(file, 'utf8').catch(() => null));
    const note = await readNote(notePath(file));
    const before = note ? withoutOurs(note, now) : found;
    const ours = change(now);
    await writeNote({ file, before, ours, holders: [...(note?.holders ?? []), holder] });
    try {
      if (found && 'link' in found) await rm(file);
      await writeFile(file, ours);
    } catch (error) {
      await drop();
      throw error;
    }
  });
  return () => inTurn(drop);
}

/** Puts back every project file that no living run holds. For the worker's start and stop, when it has no run itself. */
export async function restoreProjectFiles(): Promise<void> {
  for (const name of await readdir(notesFolder()).catch(() => [])) {
    await inTurn(() => release(join(notesFolder(), name), (held) => held.pid !== process.pid)).catch((error) => {
      console.error(`A project file could not be put back: ${error instanceof Error ? error.message : error}`);
    });
  }
}

async function release(notedAt: string, stays: (holder: Holder) => boolean): Promise<void> {
  const note = await readNote(notedAt);
  if (!note) return;
  const holders = note.holders.filter((held) => stays(held) && isAlive(held));
  if (holders.length > 0) return writeNote({ ...note, holders });
  const now = await readFile(note.file, 'utf8').catch(() => null);
  await putBack(note.file, withoutOurs(note, now));
  await rm(notedAt, { force: true });
}

async function putBack(file: string, before: Note['before']): Promise<void> {
  // The person may have removed the project meanwhile: then it stays away.
  if (!(await stat(dirname(dirname(file))).catch(() => null))) return;
  if (!before) return rm(file, { force: true });
  await mkdir(dirname(file), { recursive: true });
  if ('link' in before) {
    await rm(file, { force: true });
    return symlink(before.link, file);
  }
  await writeFile(file, Buffer.from(before.data, 'base64'));
  await chmod(file, before.mode);
}

/** What the person has there, given the file's text now: somebody, the agent perhaps, may have changed it meanwhile. */
function withoutOurs({ ours, before }: Note, now: string | null): Note['before'] {
  if (now === null || now === ours || (before && 'link' in before)) return before;
  const old = before && Buffer.from(before.data, 'base64').toString('utf8');
  const current = parseRecord(now);
  const changed = parseRecord(ours);
  if (now === old || isDeepStrictEqual(current, changed)) return before;
  const text = current ? `${compactJson(takeBack(current, changed, parseRecord(old)), 2)}\n` : now;
  return { data: Buffer.from(text).toString('base64'), mode: before?.mode ?? 0o644 };
}

/** What is left of `now` when the change from `before` to `ours` is undone and every other change stays. */
function takeBack(now: unknown, ours: unknown, before: unknown): unknown {
  if (isDeepStrictEqual(now, ours)) return before;
  if (Array.isArray(now) && Array.isArray(ours)) {
    const had = Array.isArray(before) ? before : [];
    const isAdded = (item: unknown) =>
      ours.some((own) => isDeepStrictEqual(own, item)) && !had.some((old) => isDeepStrictEqual(old, item));
    return now.filter((item) => !isAdded(item));
  }
  const current = asRecord(now);
  const changed = asRecord(ours);
  if (!current || !changed) return now;
  const old = asRecord(before);
  const entries = Object.entries(current).map(([key, value]) => [key, takeBack(value, changed[key], old?.[key])]);
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined));
}

export function parseRecord(text: string | null): JsonRecord | undefined {
  try {
    return asRecord(JSON.parse(text ?? ''));
  } catch {
    return undefined;
  }
}

async function readState(file: string): Promise<Note['before']> {
  const stats = await lstat(file).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });
  if (!stats) return null;
  // A link may lead out of the project: it is set aside, never written through.
  if (stats.isSymbolicLink()) return { link: await readlink(file) };
  return { data: (await readFile(file)).toString('base64'), mode: stats.mode & 0o777 };
}

const notesFolder = () => join(homedir(), '.config', 'plove', 'project-files');
const notePath = (file: string) => join(notesFolder(), createHash('sha256').update(file).digest('hex'));

async function readNote(path: string): Promise<Note | null> {
  return (parseRecord(await readFile(path, 'utf8').catch(() => null)) as Note | undefined) ?? null;
}

/** Whole or not at all: half a note would lose the person's text. */
async function writeNote(note: Note): Promise<void> {
  await mkdir(notesFolder(), { recursive: true, mode: 0o700 });
  const draft = join(dirname(notesFolder()), `${randomUUID()}.tmp`);
  await writeFile(draft, compactJson(note), { mode: 0o600 });
  await rename(draft, notePath(note.file));
}

function isAlive({ pid, since }: Holder): boolean {
  if (since < Date.now() - uptime() * 1000) return false;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

let last: Promise<unknown> = Promise.resolve();

/** One change at a time: two runs that start together would take each other's text for the person's. */
function inTurn<T>(work: () => Promise<T>): Promise<T> {
  const result = last.then(work);
  last = result.catch(() => {});
  return result;
}
