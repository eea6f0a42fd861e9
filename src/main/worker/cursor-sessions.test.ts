import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { listChatSessions } from './cursor-sessions';

const home = process.env.HOME;
let base: string;

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'cursor-'));
  process.env.HOME = base;
});

afterEach(() => {
  process.env.HOME = home;
  rmSync(base, { recursive: true, force: true });
});

it("lists a folder's Cursor chats, newest first", async () => {
  const folder = join(base, 'repo');
  const chats = join(base, '.cursor/chats', createHash('md5').update(folder).digest('hex'));
  const chat = (id: string, meta: string) => {
    mkdirSync(join(chats, id), { recursive: true });
    writeFileSync(join(chats, id, 'meta.json'), meta);
  };
  chat('old', JSON.stringify({ cwd: folder, createdAtMs: 10, updatedAtMs: 20, hasConversation: true }));
  chat('fresh', JSON.stringify({ createdAtMs: 30 }));
  chat('elsewhere', JSON.stringify({ cwd: '/elsewhere', createdAtMs: 40 }));
  chat('broken', '{');
  chat('nothing', 'null');
  mkdirSync(join(chats, 'empty'));
  expect(await listChatSessions(`${folder}/`)).toEqual([
    { id: 'fresh', createdAt: 30, updatedAt: 30, hasConversation: false },
    { id: 'old', createdAt: 10, updatedAt: 20, hasConversation: true },
  ]);
  expect(await listChatSessions(base)).toEqual([]);
});
