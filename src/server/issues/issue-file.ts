import type { IssueAttachment } from '../../common/issues';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { notFound } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import { plainFileName, plainMime, storeFile } from '../uploads/file-store';

/** Also the part of their addresses by which the pages tell them apart. */
export const FILE_KINDS = ['attachments', 'artifacts'] as const;
type FileKind = (typeof FILE_KINDS)[number];

export interface IssueFileRow {
  id: string;
  issue_id: string;
  kind: FileKind;
  name: string;
  mime: string;
  size: number;
}

/** Puts the bytes on the disk and answers the row, which the caller stores with `insertFile`. */
export async function writeIssueFile(
  ctx: ServerContext,
  issueId: string,
  kind: FileKind,
  { name, mime, bytes }: { name: string; mime: string; bytes: Buffer },
): Promise<IssueFileRow> {
  const id = newId('file_');
  await storeFile(ctx, issueId, id, bytes);
  return { id, issue_id: issueId, kind, name: plainFileName(name), mime: plainMime(mime), size: bytes.length };
}

export const insertFile = (db: Database, file: IssueFileRow) => insertRow<IssueFileRow>(db, 'issue_files', file);

export const filesOf = (db: Database, issueId: string, kind: FileKind) =>
  db
    .prepare<string[], IssueFileRow>('SELECT * FROM issue_files WHERE issue_id = ? AND kind = ? ORDER BY rowid')
    .all(issueId, kind);

export function fileOf(db: Database, issueId: string, kind: FileKind, id: string): IssueFileRow {
  const file = filesOf(db, issueId, kind).find((each) => each.id === id);
  if (!file) throw notFound('That file is gone.');
  return file;
}

export const fileUrl = ({ issue_id, kind, id }: IssueFileRow) => `/api/issues/${issue_id}/${kind}/${id}`;

export const attachmentRecord = (file: IssueFileRow): IssueAttachment => {
  const { id, name, mime, size } = file;
  return { id, name, mime, size, url: fileUrl(file) };
};

/** The files that a writeup links. One that it shows as a picture needs no other way in. */
export const linkedFiles = (db: Database, issueId: string, writeup: string) =>
  filesOf(db, issueId, 'artifacts')
    .map(attachmentRecord)
    .filter(({ url }) => writeup.includes(url) && !new RegExp(`!\\[[^[\\]\\n]*\\]\\(${url}\\)`).test(writeup));
