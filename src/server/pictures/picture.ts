import type { ServerContext } from '../core/app';
import { badInput } from '../core/failure';
import { newCode } from '../core/secrets';
import { transaction } from '../core/transaction';

const MAX_BYTES = 1024 * 1024;
const MAX_SIDE = 512;

/** An `<img>` sends no token, so the address itself is what lets people see the picture. */
export function pictureUrl(ctx: ServerContext, id: string | null): string | null {
  return id && `${ctx.serverUrl()}/pictures/${id}`;
}

/** Puts the picture of a person or a workspace in the place of the one before; null only removes that. */
export function replacePicture(
  ctx: ServerContext,
  owner: { table: 'people' | 'orgs'; id: string },
  dataUrl: string | null,
): void {
  const { db } = ctx;
  const jpeg = dataUrl === null ? null : readJpeg(dataUrl);
  const id = jpeg && newCode();
  transaction(ctx, () => {
    const before = db
      .prepare<[string], { picture_id: string | null }>(`SELECT picture_id FROM ${owner.table} WHERE id = ?`)
      .get(owner.id);
    if (id) db.prepare('INSERT INTO pictures (id, jpeg) VALUES (?, ?)').run(id, jpeg);
    db.prepare(`UPDATE ${owner.table} SET picture_id = ? WHERE id = ?`).run(id, owner.id);
    db.prepare('DELETE FROM pictures WHERE id = ?').run(before?.picture_id ?? null);
  });
}

function readJpeg(dataUrl: string): Buffer {
  const data = dataUrl.match(/^data:image\/jpeg;base64,([A-Za-z0-9+/]+=*)$/)?.[1];
  const bytes = Buffer.from(data ?? '', 'base64');
  const size = jpegSize(bytes);
  if (!size) throw badInput('That isn’t a JPEG picture.');
  if (bytes.length > MAX_BYTES || Math.max(size.width, size.height) > MAX_SIDE) {
    throw badInput(`Pictures can have at most ${MAX_SIDE} × ${MAX_SIDE} pixels and 1 MB.`);
  }
  return bytes;
}

/** Reads the size from the frame header, so that a small file can't unfold into a huge picture at other people's. */
function jpegSize(bytes: Buffer): { width: number; height: number } | null {
  if (bytes.length < 4 || bytes.readUInt16BE(0) !== 0xffd8) return null;
  let at = 2;
  while (at + 9 <= bytes.length && bytes[at] === 0xff) {
    const marker = bytes[at + 1]!;
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame) return { height: bytes.readUInt16BE(at + 5), width: bytes.readUInt16BE(at + 7) };
    at += marker === 0xff ? 1 : 2 + bytes.readUInt16BE(at + 2);
  }
  return null;
}
