import type { SkillDetails } from '../../../common/api/skills';
import type { SkillImportPreview } from '../../../common/skills';
import type { Person } from '../../core/app';
import type { Database } from '../../core/database';
import { notFound } from '../../core/failure';
import { newId } from '../../core/secrets';
import { transaction } from '../../core/transaction';
import { type Workspace, workspaceOf } from '../../workspaces/workspace-of';
import { categoryName, createSkill, visibleSkill } from '../skill';
import { readFolder, type SourceFolder } from './read-folder';

const LIFETIME_MS = 60 * 60_000;
/** Each holds up to 4 MB, so a person's oldest gives way. */
const MAX_OPEN_PREVIEWS = 20;

export const dropExpiredPreviews = (db: Database) =>
  db.prepare('DELETE FROM skill_previews WHERE expires_at <= ?').run(Date.now());

/** Reads a folder and stores all that a commit needs, so that the source isn't asked again. */
export async function previewImport(
  db: Database,
  person: Person,
  orgId: string,
  folder: SourceFolder,
): Promise<SkillImportPreview> {
  const { files, source, ...details } = await readFolder(folder);
  // Reading takes a while, in which the person may have been removed.
  workspaceOf(db, person, orgId);
  const id = newId('preview_');
  transaction({ db }, () => {
    dropExpiredPreviews(db);
    db.prepare(
      'INSERT INTO skill_previews (id, org_id, person_id, expires_at, source, files) VALUES (?, ?, ?, ?, ?, ?)',
    ).run(id, orgId, person.id, Date.now() + LIFETIME_MS, JSON.stringify(source), JSON.stringify(files));
    db.prepare(
      `DELETE FROM skill_previews WHERE id IN
         (SELECT id FROM skill_previews WHERE person_id = ? AND skill_id IS NULL ORDER BY rowid DESC LIMIT -1 OFFSET ?)`,
    ).run(person.id, MAX_OPEN_PREVIEWS);
  });
  const { sourceProvider, sourceCommit: _, ...shown } = source;
  return {
    id,
    ...details,
    category: categoryName(details.categoryId) || undefined,
    files: files.map(({ path, content }) => ({ path, size: Buffer.byteLength(content) })),
    provider: sourceProvider,
    ...shown,
  };
}

/** Makes the skill of a preview and answers its id; sent again, it answers the same one. */
export function commitPreview(
  db: Database,
  person: Person,
  workspace: Workspace,
  id: string,
  details: SkillDetails,
): string {
  const preview = db
    .prepare<unknown[], { skill_id: string | null; source: string; files: string }>(
      'SELECT skill_id, source, files FROM skill_previews WHERE id = ? AND person_id = ? AND org_id = ? AND expires_at > ?',
    )
    .get(id, person.id, workspace.id, Date.now());
  if (!preview) throw notFound('That preview has expired. Go back and preview the skill again.');
  if (preview.skill_id) return visibleSkill(db, person, workspace.id, preview.skill_id).id;
  return transaction({ db }, () => {
    const input = { ...details, files: JSON.parse(preview.files) };
    const skillId = createSkill(db, person, workspace, input, preview.source);
    db.prepare(`UPDATE skill_previews SET skill_id = ?, files = '[]' WHERE id = ?`).run(skillId, id);
    return skillId;
  });
}
