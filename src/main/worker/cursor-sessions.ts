import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { CursorChatSession } from '../../common/worker';
import { parseRecord } from './events/json';

/** The name under which Cursor keeps the chats of a folder. */
function workspaceChatHash(folder: string): string {
  return createHash('md5').update(folder).digest('hex');
}

/** Cursor's chats on this machine for a folder, newest first, as its own records tell. */
export async function listChatSessions(repoPath: string): Promise<CursorChatSession[]> {
  const folder = resolve(repoPath);
  const chats = join(homedir(), '.cursor', 'chats', workspaceChatHash(folder));
  const entries = await readdir(chats, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  const sessions = await Promise.all(
    entries.filter((entry) => entry.isDirectory()).map((entry) => readSession(chats, entry.name, folder)),
  );
  return sessions.filter((session) => session !== null).sort((a, b) => b.updatedAt - a.updatedAt);
}

async function readSession(chats: string, id: string, folder: string): Promise<CursorChatSession | null> {
  const meta = parseRecord(await readFile(join(chats, id, 'meta.json'), 'utf8').catch(() => null));
  if (!meta) return null;
  if (typeof meta.cwd === 'string' && meta.cwd && resolve(meta.cwd) !== folder) return null;
  const createdAt = Number(meta.createdAtMs) || 0;
  return {
    id,
    createdAt,
    updatedAt: Number(meta.updatedAtMs) || createdAt,
    hasConversation: Boolean(meta.hasConversation),
  };
}
