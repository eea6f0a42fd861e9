import { createHash } from 'node:crypto';
import type { ChatAttachment, ChatMessage } from '../../common/chat';
import type { WorkspaceFile } from '../../common/worker';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { newId } from '../core/secrets';
import { machineLink } from '../machines/link';
import { changeMessage, type MessageRow } from '../runs/messages';
import type { RunRow } from '../runs/run';
import { removeStoredFile, storeFile } from './file-store';

const FOLDER = 'artifacts';
const MAX_FILES = 50;
const MAX_FOLDERS = 10;

export interface ArtifactRow {
  agent_id: string;
  path: string;
  file_id: string;
  mime: string;
  size: number;
  hash: string;
}

export const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);

export const artifactsOf = (db: Database, agentId: string) =>
  db.prepare<[string], ArtifactRow>('SELECT * FROM artifacts WHERE agent_id = ? ORDER BY path').all(agentId);

export const artifactAt = (db: Database, agentId: string, path: string) =>
  db.prepare<string[], ArtifactRow>('SELECT * FROM artifacts WHERE agent_id = ? AND path = ?').get(agentId, path);

const artifactUrl = (roomId: string, agentId: string, path: string) =>
  `/api/rooms/${roomId}/agents/${agentId}/artifacts/download?path=${encodeURIComponent(path)}`;

const TEXT_TYPES: Record<string, string> = {
  md: 'text/markdown',
  html: 'text/html',
  csv: 'text/csv',
  json: 'application/json',
  xml: 'application/xml',
};

/** The bytes of a file as its machine gives them; null for what it doesn't hand out whole. */
function readWhole({ path, content, imageDataUrl, truncated }: WorkspaceFile): { mime: string; bytes: Buffer } | null {
  if (imageDataUrl) {
    const [, mime, data] = /^data:([\w.+-]+\/[\w.+-]+);base64,(.*)$/s.exec(imageDataUrl) ?? [];
    return mime && data ? { mime, bytes: Buffer.from(data, 'base64') } : null;
  }
  if (content === null || truncated) return null;
  const extension = path.slice(path.lastIndexOf('.') + 1).toLowerCase();
  return { mime: TEXT_TYPES[extension] ?? 'text/plain', bytes: Buffer.from(content) };
}

/** Copies what the agent published in its folder, so that it stays when the machine goes. Answers what is new. */
async function copyArtifacts(ctx: ServerContext, run: RunRow): Promise<ChatAttachment[]> {
  const { db } = ctx;
  const link = machineLink(ctx);
  const repoPath = run.folder;
  const list = async (path: string) =>
    (await link.request(run.machine_id, 'worker:workspace-dir', { repoPath, path })).entries;

  const top = await list('');
  if (!top.some(({ name, type }) => name === FOLDER && type === 'dir')) return [];
  const folders = [FOLDER];
  const files: string[] = [];
  for (const folder of folders) {
    for (const { path, type } of await list(folder)) {
      if (type === 'file' && files.length < MAX_FILES) files.push(path);
      if (type === 'dir' && folders.length < MAX_FOLDERS) folders.push(path);
    }
  }

  const added: ChatAttachment[] = [];
  for (const file of files) {
    const whole = readWhole(
      (await link.request(run.machine_id, 'worker:workspace-file', { repoPath, path: file })).file,
    );
    if (!whole) continue;
    const path = file.slice(FOLDER.length + 1);
    const hash = createHash('sha256').update(whole.bytes).digest('hex');
    const before = artifactAt(db, run.agent_id, path);
    if (before?.hash === hash) continue;
    const fileId = newId('art_');
    const size = whole.bytes.length;
    await storeFile(ctx, run.room_id, fileId, whole.bytes);
    db.prepare(
      'INSERT OR REPLACE INTO artifacts (agent_id, path, file_id, mime, size, hash) VALUES (?, ?, ?, ?, ?, ?)',
    ).run(run.agent_id, path, fileId, whole.mime, size, hash);
    if (before) await removeStoredFile(ctx, run.room_id, before.file_id);
    const url = artifactUrl(run.room_id, run.agent_id, path);
    added.push({ id: fileId, name: nameOf(path), mime: whole.mime, size, url });
  }
  return added;
}

/** An address in the text that means a file of the agent's own folder. */
const OWN_FILE = /(\]\(\s*<?)(?:\/opt\/cursor\/|\.\/)?artifacts\/([^)\s>]+)/g;

/** Gives people the files that a run published: in its last reply, and wherever its text speaks of them. */
export async function publishArtifacts(ctx: ServerContext, run: RunRow): Promise<void> {
  const added = await copyArtifacts(ctx, run);
  const known = new Map(artifactsOf(ctx.db, run.agent_id).map(({ path, hash }) => [path, hash]));
  if (known.size === 0) return;
  const replies = ctx.db
    .prepare<[string], MessageRow>('SELECT * FROM messages WHERE run_id = ? AND call_id IS NULL ORDER BY ts DESC')
    .all(run.id)
    .map(({ body }): ChatMessage => JSON.parse(body))
    .filter(({ content, status }) => content && status === 'done');
  replies.forEach((reply, index) => {
    const content = reply.content.replace(OWN_FILE, (whole, before: string, encoded: string) => {
      const path = decode(encoded);
      const hash = known.get(path);
      // Windows cache a picture by its address, so a rewritten file needs a new one.
      return hash ? `${before}${artifactUrl(run.room_id, run.agent_id, path)}&v=${hash.slice(0, 12)}` : whole;
    });
    const attachments = index === 0 && added.length > 0 ? added : undefined;
    if (attachments || content !== reply.content) {
      changeMessage(ctx, reply.id, { content, ...(attachments && { attachments }) });
    }
  });
}

function decode(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
