import { mkdir, readFile, rm, rmdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { FastifyReply } from 'fastify';
import type { ServerContext } from '../core/app';
import { notFound } from '../core/failure';
import { afterCommit } from '../core/transaction';

/** The folder of everything that people and agents gave to one room. */
const roomFolder = ({ config }: ServerContext, roomId: string) => join(config.dataDir, 'files', roomId);

export async function storeFile(ctx: ServerContext, roomId: string, fileId: string, bytes: Buffer): Promise<void> {
  const folder = roomFolder(ctx, roomId);
  const write = async () => {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(join(folder, fileId), bytes, { mode: 0o600 });
  };
  try {
    // What it belongs to may be deleted right now, and take the new folder along. The caller sees that it is gone.
    await write().catch((error) => (error.code === 'ENOENT' ? write() : Promise.reject(error)));
  } catch (error) {
    // A full disk takes half of it, and would stay full.
    await removeStoredFile(ctx, roomId, fileId);
    throw error;
  }
}

/**
 * Stores a file with the row that names it. What it belongs to may have been deleted since it was asked for: then the row
 * can't be added, and the file goes too.
 */
export async function storeNamedFile(
  ctx: ServerContext,
  roomId: string,
  fileId: string,
  bytes: Buffer,
  addRow: () => unknown,
): Promise<void> {
  await storeFile(ctx, roomId, fileId, bytes);
  try {
    addRow();
  } catch (error) {
    await dropFiles(ctx, roomId, [fileId]);
    throw error;
  }
}

/** Removes files that nothing names, and the folder if it was made for them. */
export async function dropFiles(ctx: ServerContext, roomId: string, fileIds: string[]): Promise<void> {
  for (const id of fileIds) await removeStoredFile(ctx, roomId, id);
  await rmdir(roomFolder(ctx, roomId)).catch(() => {});
}

export const readStoredFile = (ctx: ServerContext, roomId: string, fileId: string): Promise<Buffer> =>
  readFile(join(roomFolder(ctx, roomId), fileId)).catch(() => {
    throw notFound('That file is gone.');
  });

export const removeStoredFile = (ctx: ServerContext, roomId: string, fileId: string) =>
  rm(join(roomFolder(ctx, roomId), fileId), { force: true });

/** The rows go with what they belong to; the bytes once that is stored. */
export const removeRoomFiles = (ctx: ServerContext, roomId: string) =>
  afterCommit(ctx, () => {
    rm(roomFolder(ctx, roomId), { recursive: true, force: true }).catch((error) =>
      console.error('[server] files', error),
    );
  });

/** A name that somebody else chose, as a plain file name without anything that a system could trip over. */
export function plainFileName(name: string): string {
  const last = name.split(/[/\\]/).findLast((part) => part.trim()) ?? '';
  const clean = last.replace(/[\u0000-\u001f\u007f-\u009f\u200e\u200f\u202a-\u202e\u2066-\u2069<>:"|?*]/g, '').trim();
  const short = clean.length > 150 ? `${clean.slice(0, 110)}…${clean.slice(-39)}` : clean;
  return /^\.*$/.test(short) ? 'file' : short;
}

export const plainMime = (mime: string) =>
  /^[\w.+-]{1,100}\/[\w.+-]{1,100}$/.test(mime) ? mime.toLowerCase() : 'application/octet-stream';

/** Whatever the file claims to be, a browser shows it as nothing of ours. */
export function sendFile(reply: FastifyReply, { name, mime }: { name: string; mime: string }, bytes: Buffer) {
  if (!reply.hasHeader('Cache-Control')) reply.header('Cache-Control', 'private, max-age=31536000, immutable');
  return reply
    .headers({
      'Content-Type': mime,
      'X-Content-Type-Options': 'nosniff',
      'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(name).replaceAll("'", '%27')}`,
    })
    .send(bytes);
}
