import { type AutomationAttachment, MAX_AUTOMATION_FILE_BYTES } from '../../common/automations';
import { DAY_MS } from '../../common/durations';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput, notFound } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import { removeStoredFile, storeNamedFile } from '../uploads/file-store';
import { AUTOMATION_UPLOADS } from '../uploads/run-attachment';
import { type UploadRow as RoomUpload, readSentFile, type SentFile } from '../uploads/uploads';
import { referencesIn } from './references';

const MAX_TOTAL_BYTES = 2 * MAX_AUTOMATION_FILE_BYTES;

type UploadRow = Omit<RoomUpload, 'room_id'>;

export async function addUpload(ctx: ServerContext, personId: string, file: SentFile): Promise<AutomationAttachment> {
  const { bytes, name, mime } = readSentFile(file);
  if (bytes.length > MAX_AUTOMATION_FILE_BYTES)
    throw badInput(`“${name}” is too large: a file may have 10 MB at most.`);
  // Without an underscore, which the editor of the instructions would escape.
  const id = newId('upl');
  const row = { id, person_id: personId, name, mime, size: bytes.length, touched_at: Date.now() };
  await storeNamedFile(ctx, AUTOMATION_UPLOADS, id, bytes, () => insertRow(ctx.db, 'automation_uploads', row));
  return { id, name, mime, url: `/api/automations/uploads/${id}` };
}

const uploadById = (db: Database, id: string) =>
  db.prepare<[string], UploadRow>('SELECT * FROM automation_uploads WHERE id = ?').get(id);

/** The person's own upload, or one that an automation of a workspace of theirs names. */
export function readableUpload(db: Database, personId: string, id: string): UploadRow {
  const upload = uploadById(db, id);
  const isShared = db
    .prepare(
      `SELECT 1 FROM automation_files f JOIN automations a ON a.id = f.automation_id
       JOIN members m ON m.org_id = a.org_id WHERE f.upload_id = ? AND m.person_id = ?`,
    )
    .get(id, personId);
  if (upload && (isShared || upload.person_id === personId)) return upload;
  throw notFound('That file is gone, or it isn’t shared with you.');
}

export const filesOf = (db: Database, automationId: string) =>
  db
    .prepare<[string], Pick<UploadRow, 'id' | 'name'>>(
      'SELECT id, name FROM automation_files JOIN automation_uploads ON id = upload_id WHERE automation_id = ?',
    )
    .all(automationId);

/** Gives an automation the files that these instructions name, and takes the others away. For a transaction. */
export function nameFiles(db: Database, personId: string, automationId: string, prompt: string): void {
  const before = filesOf(db, automationId).map(({ id }) => id);
  const named = referencesIn(prompt).fileIds.map((id) => {
    const upload = uploadById(db, id);
    if (upload && (before.includes(id) || upload.person_id === personId)) return upload;
    throw badInput('An attached file is gone, or it is somebody else’s. Remove it and upload it again.');
  });
  if (named.reduce((sum, { size }) => sum + size, 0) > MAX_TOTAL_BYTES) {
    throw badInput('The attached files are too large for one automation: 20 MB is the most.');
  }
  for (const id of before) db.prepare('UPDATE automation_uploads SET touched_at = ? WHERE id = ?').run(Date.now(), id);
  db.prepare('DELETE FROM automation_files WHERE automation_id = ?').run(automationId);
  for (const { id } of named) db.prepare('INSERT INTO automation_files VALUES (?, ?)').run(automationId, id);
}

/** Deletes the rows of the files that this workspace's automations name and no others do, and answers their ids. */
export function deleteUploadsIn(db: Database, orgId: string): string[] {
  const named = db
    .prepare<[string], string>(
      `DELETE FROM automation_files WHERE automation_id IN (SELECT id FROM automations WHERE org_id = ?)
       RETURNING upload_id`,
    )
    .pluck()
    .all(orgId);
  return db
    .prepare<[string], string>(
      `DELETE FROM automation_uploads WHERE id IN (SELECT value FROM json_each(?))
       AND id NOT IN (SELECT upload_id FROM automation_files) RETURNING id`,
    )
    .pluck()
    .all(JSON.stringify(named));
}

/** Removes what no automation has named for a day. */
export async function removeLooseUploads(ctx: ServerContext): Promise<void> {
  const loose = ctx.db
    .prepare<[number], string>(
      `DELETE FROM automation_uploads WHERE touched_at < ? AND id NOT IN (SELECT upload_id FROM automation_files)
       RETURNING id`,
    )
    .pluck()
    .all(Date.now() - DAY_MS);
  for (const id of loose) await removeStoredFile(ctx, AUTOMATION_UPLOADS, id);
}
