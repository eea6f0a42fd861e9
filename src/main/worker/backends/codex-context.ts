import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { open, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { LastCall } from '../backend';
import { asCount, asRecord, asText } from '../events/json';

/** A session file grows to many megabytes; what is looked for mostly stands within a few lines of its end. */
const TAIL_BYTES = 256 * 1024;

/** The last line that has all of these words, as JSON. */
async function findLastLine(path: string, ...words: string[]): Promise<unknown> {
  const file = await open(path, 'r');
  try {
    const { size } = await file.stat();
    for (let wanted = TAIL_BYTES; ; wanted *= 8) {
      const length = Math.min(size, wanted);
      const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
      const lines = buffer.toString('utf8', 0, bytesRead).split('\n');
      // The first may be cut off.
      const found = lines.findLast(
        (line, n) => (n > 0 || length === size) && words.every((word) => line.includes(word)),
      );
      if (found || length === size) return found && JSON.parse(found);
    }
  } finally {
    await file.close();
  }
}

/** The file in which Codex writes a thread down. */
export async function findSessionFile(threadId: string, env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const sessions = join(env.CODEX_HOME || join(env.HOME || homedir(), '.codex'), 'sessions');
  const names = await readdir(sessions, { recursive: true }).catch(() => []);
  const name = names.find((each) => each.endsWith(`-${threadId}.jsonl`));
  return name && join(sessions, name);
}

/** The size and model of a thread's last call. Codex prints only sums; its session file has each call. */
export async function readCodexLastCall(threadId: string, env: NodeJS.ProcessEnv): Promise<LastCall> {
  const file = await findSessionFile(threadId, env);
  if (!file) return { contextTokens: 0 };
  const [counted, turn] = await Promise.all([
    findLastLine(file, '"token_count"', '"last_token_usage"'),
    findLastLine(file, '"turn_context"', '"model"'),
  ]);
  const info = asRecord(asRecord(asRecord(counted)?.payload)?.info);
  const contextWindowTokens = asCount(info?.model_context_window);
  const modelId = asText(asRecord(asRecord(turn)?.payload)?.model);
  return {
    contextTokens: asCount(asRecord(info?.last_token_usage)?.total_tokens),
    ...(contextWindowTokens && { contextWindowTokens }),
    ...(modelId && { modelId }),
  };
}

/** Tells when Codex has summed a thread up to make room. It prints nothing of that, but its session file has a line. */
export class CodexCompactions {
  private file: string | undefined;
  private offset = 0;
  private isLooking = false;

  /** Begin with the run: what a resumed thread holds already is passed over. */
  constructor(
    private readonly threadId: string,
    private readonly env: NodeJS.ProcessEnv,
    private readonly isResumed: boolean,
  ) {
    void this.look();
  }

  /** Whether it has happened since the last question. */
  hasNew(): boolean {
    if (!this.file) void this.look();
    try {
      return this.file !== undefined && this.readOn(this.file).includes('"type":"compacted"');
    } catch {
      return false;
    }
  }

  /** A new thread's file may not be there yet. */
  private async look(): Promise<void> {
    if (this.isLooking) return;
    this.isLooking = true;
    // What Codex has printed so far goes first.
    await nextTurn();
    try {
      const file = await findSessionFile(this.threadId, this.env);
      if (file && this.isResumed) this.offset = (await stat(file)).size;
      this.file = file;
    } catch {
      // It has gone meanwhile.
    }
    this.isLooking = false;
  }

  /** The lines that are new. Right away, since what Codex prints next has to stand below the note. */
  private readOn(path: string): Buffer {
    const file = openSync(path, 'r');
    try {
      const buffer = Buffer.alloc(fstatSync(file).size - this.offset);
      const length = readSync(file, buffer, 0, buffer.length, this.offset);
      // The last one may not be whole yet.
      const lines = buffer.subarray(0, buffer.subarray(0, length).lastIndexOf('\n') + 1);
      this.offset += lines.length;
      return lines;
    } finally {
      closeSync(file);
    }
  }
}
