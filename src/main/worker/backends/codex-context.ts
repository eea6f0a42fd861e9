import { open, readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { ContextSize } from '../backend';
import { asCount, asRecord } from '../events/json';

/** A session file grows to many megabytes; the last count stands within a few lines of its end. */
const TAIL_BYTES = 256 * 1024;

async function readTail(path: string): Promise<string> {
  const file = await open(path, 'r');
  try {
    const { size } = await file.stat();
    const length = Math.min(size, TAIL_BYTES);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
    return buffer.toString('utf8', 0, bytesRead);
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

/** The size of a thread's last model call. Codex prints only sums; its session file has each call. */
export async function readCodexContext(threadId: string, env: NodeJS.ProcessEnv): Promise<ContextSize> {
  const file = await findSessionFile(threadId, env);
  const lines = file ? (await readTail(file)).split('\n') : [];
  const counted = lines.findLast((line) => line.includes('"token_count"') && line.includes('"last_token_usage"'));
  const info = asRecord(counted && JSON.parse(counted).payload?.info);
  const contextWindowTokens = asCount(info?.model_context_window);
  return {
    contextTokens: asCount(asRecord(info?.last_token_usage)?.total_tokens),
    ...(contextWindowTokens && { contextWindowTokens }),
  };
}
