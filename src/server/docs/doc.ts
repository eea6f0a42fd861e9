import type { DocText, DocVersion, DocVisibility } from '../../common/docs';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { notFound } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import { transaction } from '../core/transaction';

/** Where a doc lies and who made it. */
export interface DocOrigin {
  org_id: string;
  room_id: string | null;
  creator_id: string;
  author_label: string;
  automation_id: string | null;
  automation_name: string | null;
  visibility: DocVisibility;
}

export interface DocRow extends DocOrigin {
  seq: number;
  id: string;
  slug: string | null;
  version: number;
  title: string;
  summary: string;
  updated_at: number;
  /** Lists don't read these. */
  is_by_agent?: number;
  card_id?: string | null;
}

/** Ids hold an underscore and slugs never do, so neither can pass for the other. */
export const findDoc = (db: Database, idOrSlug: string) =>
  db.prepare<[object], DocRow>('SELECT * FROM docs WHERE id = @idOrSlug OR slug = @idOrSlug').get({ idOrSlug });

const VERSION = "doc_id || ':' || version AS id, version, title, summary, created_at AS createdAt";

export function versionOf(db: Database, doc: DocRow, version = doc.version): DocVersion {
  const found = db
    .prepare<unknown[], DocVersion>(`SELECT ${VERSION}, content FROM doc_versions WHERE doc_id = ? AND version = ?`)
    .get(doc.id, version);
  if (!found) throw notFound('This doc has no such version. Pick one from its history.');
  return found;
}

/** Whose words the doc's current text has, null for those of several people, and whether an agent put it together. */
export const writingOf = (db: Database, { id, version }: DocRow) =>
  db
    .prepare<unknown[], { writer_id: string | null; is_by_agent: number }>(
      'SELECT writer_id, is_by_agent FROM doc_versions WHERE doc_id = ? AND version = ?',
    )
    .get(id, version)!;

/** Whether the doc's current text was written by the person, or by a run that had only their orders. */
export const isWrittenBy = (db: Database, doc: DocRow, personId: string) => writingOf(db, doc).writer_id === personId;

/** Newest first, without their content. */
export const olderVersions = (db: Database, doc: DocRow) =>
  db
    .prepare<unknown[], DocVersion>(
      `SELECT ${VERSION}, '' AS content FROM doc_versions WHERE doc_id = ? AND version < ? ORDER BY version DESC`,
    )
    .all(doc.id, doc.version);

/** The address of a room's upload, wherever it stands: room and file. */
export const UPLOAD_ADDRESS = /\/api\/rooms\/([\w-]+)\/uploads\/([\w-]+)/g;

/** Everything that follows from a doc's current text. */
function insertVersion(db: Database, doc: DocRow, content: string, writerId: string | null): void {
  const values = { ...doc, content, writerId };
  db.prepare(
    `INSERT INTO doc_versions (doc_id, version, title, summary, created_at, content, writer_id)
     VALUES (@id, @version, @title, @summary, @updated_at, @content, @writerId)`,
  ).run(values);
  db.prepare(
    'INSERT OR REPLACE INTO doc_search (rowid, title, summary, content) VALUES (@seq, @title, @summary, @content)',
  ).run(values);
  db.prepare('DELETE FROM doc_files WHERE doc_id = ?').run(doc.id);
  const addFile = db.prepare('INSERT OR IGNORE INTO doc_files (doc_id, file_id) VALUES (?, ?)');
  for (const [, roomId, fileId] of content.matchAll(UPLOAD_ADDRESS)) {
    if (roomId === doc.room_id) addFile.run(doc.id, fileId);
  }
}

export const insertDoc = (
  ctx: ServerContext,
  origin: DocOrigin,
  { title, summary, content }: DocText,
  writerId: string | null,
): DocRow =>
  transaction(ctx, () => {
    const first = { id: newId('doc_'), version: 1, title, summary, updated_at: Date.now() };
    const doc = insertRow<DocRow>(ctx.db, 'docs', { ...origin, ...first });
    insertVersion(ctx.db, doc, content, writerId);
    return doc;
  });

/** Stores the version after `expectedVersion`; undefined when that isn't the current one. */
export function addVersion(db: Database, id: string, expectedVersion: number, text: DocText, writerId: string | null) {
  const doc = db
    .prepare<unknown[], DocRow>(
      `UPDATE docs SET version = version + 1, title = ?, summary = ?, updated_at = ?
       WHERE id = ? AND version = ? RETURNING *`,
    )
    .get(text.title, text.summary, Date.now(), id, expectedVersion);
  if (doc) insertVersion(db, doc, text.content, writerId);
  return doc;
}

/** For the version that an agent has just written. */
export function markByAgent(db: Database, { id, version }: DocRow): void {
  db.prepare('UPDATE docs SET is_by_agent = 1 WHERE id = ?').run(id);
  db.prepare('UPDATE doc_versions SET is_by_agent = 1 WHERE doc_id = ? AND version = ?').run(id, version);
}

/** False when the slug is, or once was, another doc's. */
export function claimSlug(db: Database, docId: string, slug: string): boolean {
  db.prepare('INSERT OR IGNORE INTO doc_slugs (slug, doc_id) VALUES (?, ?)').run(slug, docId);
  return db.prepare('SELECT doc_id FROM doc_slugs WHERE slug = ?').pluck().get(slug) === docId;
}

export const setSharing = (db: Database, id: string, visibility: DocVisibility, slug: string | null) =>
  db
    .prepare<unknown[], DocRow>('UPDATE docs SET visibility = ?, slug = ? WHERE id = ? RETURNING *')
    .get(visibility, slug, id)!;

export const deleteDoc = (db: Database, id: string) => void db.prepare('DELETE FROM docs WHERE id = ?').run(id);

/** The docs whose current text names an upload of their room. */
export const docsNaming = (db: Database, roomId: string, fileId: string) =>
  db
    .prepare<string[], DocRow>(
      'SELECT d.* FROM doc_files f JOIN docs d ON d.id = f.doc_id WHERE f.file_id = ? AND d.room_id = ?',
    )
    .all(fileId, roomId);
