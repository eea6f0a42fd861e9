import type { ChatAttachment } from '../../common/chat';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput, notFound } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { perServer } from '../core/per-server';
import { newId } from '../core/secrets';
import { plainFileName, plainMime, storeNamedFile } from './file-store';

export interface UploadRow {
  id: string;
  room_id: string;
  person_id: string;
  name: string;
  mime: string;
  size: number;
}

/** The pages recognise a file by the form of its address. */
export const uploadRecord = ({ id, room_id, name, mime, size }: UploadRow): ChatAttachment => ({
  id,
  name,
  mime,
  size,
  url: `/api/rooms/${room_id}/uploads/${id}`,
});

/** Features that open single uploads to people outside their room. Each says whether it does so for this one. */
export const uploadSharers = perServer<((person: { id: string }, roomId: string, fileId: string) => boolean)[]>(
  () => [],
);

export function uploadIn(db: Database, roomId: string, id: string): UploadRow {
  const upload = db.prepare<string[], UploadRow>('SELECT * FROM uploads WHERE id = ? AND room_id = ?').get(id, roomId);
  if (!upload) throw notFound('That file is gone.');
  return upload;
}

export interface SentFile {
  name: string;
  mime: string;
  data: string;
}

/** Reads a file that came as a data URL; an empty one counts as an empty file. */
export function readSentFile(file: SentFile) {
  const comma = file.data.indexOf(',');
  if (file.data && !/^data:[^,]*;base64$/.test(file.data.slice(0, Math.max(0, comma)))) {
    throw badInput('That file didn’t arrive whole. Try again.');
  }
  return {
    name: plainFileName(file.name),
    mime: plainMime(file.mime || (/^data:([^;,]+)/.exec(file.data)?.[1] ?? '')),
    bytes: Buffer.from(file.data.slice(comma + 1), 'base64'),
  };
}

export async function saveUpload(
  ctx: ServerContext,
  personId: string,
  roomId: string,
  file: SentFile,
): Promise<ChatAttachment> {
  const { bytes, ...about } = readSentFile(file);
  const row: UploadRow = { id: newId('file_'), room_id: roomId, person_id: personId, ...about, size: bytes.length };
  await storeNamedFile(ctx, roomId, row.id, bytes, () =>
    insertRow(ctx.db, 'uploads', { ...row, created_at: Date.now() }),
  );
  return uploadRecord(row);
}
