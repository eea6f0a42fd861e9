import { SKILL_CATEGORIES, type SkillInput } from '../../common/api/skills';
import type { Skill, SkillFile, SkillVisibility } from '../../common/skills';
import type { Person } from '../core/app';
import type { Database } from '../core/database';
import { badInput, forbidden, notFound } from '../core/failure';
import { newId } from '../core/secrets';
import { transaction } from '../core/transaction';
import { isManager, roleIn, type Workspace } from '../workspaces/workspace-of';

export interface SkillRow {
  id: string;
  org_id: string | null;
  owner_id: string | null;
  name: string;
  description: string;
  visibility: SkillVisibility;
  category_id: string | null;
  tags: string;
  revision: number;
  created_at: number;
  updated_at: number;
}

const skillById = (db: Database, id: string) =>
  db.prepare<[string], SkillRow>('SELECT * FROM skills WHERE id = ?').get(id);

export const filesOf = (db: Database, skillId: string, revision: number): SkillFile[] => {
  const row = db
    .prepare<unknown[], { files: string }>('SELECT files FROM skill_revisions WHERE skill_id = ? AND revision = ?')
    .get(skillId, revision);
  return row ? JSON.parse(row.files) : [];
};

/**
 * Everybody sees what comes with the server and what is public, the people of a workspace also what it shares, and each
 * person their own.
 */
const VISIBLE = `(owner_id IS NULL OR visibility = 'public' OR owner_id = @person
  OR (visibility = 'workspace' AND org_id = @org))`;

/** The skills that a person can use in a workspace. */
export const skillsFor = (db: Database, person: { id: string }, org: { id: string }): SkillRow[] =>
  db
    .prepare<{ person: string; org: string }, SkillRow>(
      `SELECT * FROM skills WHERE ${VISIBLE} ORDER BY owner_id IS NOT NULL, name COLLATE NOCASE, id`,
    )
    .all({ person: person.id, org: org.id });

export function visibleSkill(db: Database, person: { id: string }, orgId: string, id: string): SkillRow {
  const skill = db
    .prepare<{ person: string; org: string; id: string }, SkillRow>(
      `SELECT * FROM skills WHERE id = @id AND ${VISIBLE}`,
    )
    .get({ person: person.id, org: orgId, id });
  if (!skill) throw notFound('That skill doesn’t exist, or it isn’t shared with you.');
  return skill;
}

/** Its owner, and the managers of its workspace for what is shared there. */
function mayManage(db: Database, person: { id: string }, { owner_id, org_id, visibility }: SkillRow): boolean {
  if (owner_id === person.id) return true;
  const role = org_id && visibility !== 'private' ? roleIn(db, org_id, person.id) : null;
  return role !== null && isManager({ role });
}

export function managedSkill(db: Database, person: { id: string }, orgId: string, id: string): SkillRow {
  const skill = visibleSkill(db, person, orgId, id);
  if (!mayManage(db, person, skill))
    throw forbidden('Only its owner or an admin of its workspace can change this skill.');
  return skill;
}

/** A skill as the person sees it, with its files when a single one is asked for. */
export function skillRecord(db: Database, person: { id: string }, row: SkillRow, withFiles = false): Skill {
  const files = filesOf(db, row.id, row.revision);
  const isBuiltin = row.owner_id === null;
  const owner = isBuiltin
    ? undefined
    : db.prepare<[string], { name: string }>('SELECT name FROM people WHERE id = ?').get(row.owner_id!);
  const { installs } = db
    .prepare<[string], { installs: number }>('SELECT count(*) AS installs FROM agent_skills WHERE skill_id = ?')
    .get(row.id)!;
  return {
    id: row.id,
    name: row.name,
    description: row.description,
    visibility: row.visibility,
    ...(row.category_id && { categoryId: row.category_id }),
    category: SKILL_CATEGORIES.find(({ id }) => id === row.category_id)?.name ?? '',
    tags: JSON.parse(row.tags),
    isMine: row.owner_id === person.id,
    isBuiltin,
    origin: isBuiltin ? 'builtin' : 'created',
    installCount: installs,
    fileCount: files.length,
    updatedAt: row.updated_at,
    publisher: null,
    sourceProvider: null,
    ...(owner && { createdByLabel: owner.name }),
    canManage: mayManage(db, person, row),
    ...(withFiles && { files }),
  };
}

/** Forgets the revisions that neither an agent nor anybody else can come to read. */
export const dropOldRevisions = (db: Database, skillId: string) =>
  db
    .prepare(
      `DELETE FROM skill_revisions WHERE skill_id = @id AND revision < (SELECT revision FROM skills WHERE id = @id)
         AND revision NOT IN (SELECT revision FROM agent_skills WHERE skill_id = @id)`,
    )
    .run({ id: skillId });

const keepFiles = (db: Database, id: string, revision: number, files: string) =>
  db.prepare('INSERT INTO skill_revisions (skill_id, revision, files) VALUES (?, ?, ?)').run(id, revision, files);

type Origin = { id: string; orgId: string | null; ownerId: string | null };

export function addSkill(db: Database, { id, orgId, ownerId }: Origin, input: SkillInput): SkillRow {
  transaction({ db }, () => {
    db.prepare(
      `INSERT INTO skills (id, org_id, owner_id, name, description, visibility, category_id, tags, revision, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, 1, ?, ?)`,
    ).run(
      id,
      orgId,
      ownerId,
      input.name,
      input.description,
      input.visibility,
      input.categoryId ?? null,
      JSON.stringify(input.tags),
      Date.now(),
      Date.now(),
    );
    keepFiles(db, id, 1, JSON.stringify(input.files));
  });
  return skillById(db, id)!;
}

export function createSkill(db: Database, person: Person, workspace: Workspace, input: SkillInput): SkillRow {
  if (workspace.isPersonal && input.visibility === 'workspace') {
    throw badInput('Nobody shares your personal workspace. Choose private or public.');
  }
  return addSkill(db, { id: newId('skill_'), orgId: workspace.id, ownerId: person.id }, input);
}

/**
 * Changed files make a new revision; agents go on with the one that they are pinned to. Saved as it was, a skill keeps
 * its date: those that come with the server are saved at each start.
 */
export function saveSkill(db: Database, { id, revision }: SkillRow, input: SkillInput): SkillRow {
  const files = JSON.stringify(input.files);
  const isChanged = files !== JSON.stringify(filesOf(db, id, revision));
  const next = isChanged ? revision + 1 : revision;
  transaction({ db }, () => {
    if (isChanged) keepFiles(db, id, next, files);
    db.prepare(
      `UPDATE skills SET name = @name, description = @description, visibility = @visibility, category_id = @category,
         tags = @tags, revision = @next, updated_at = @now
       WHERE id = @id AND (name, description, visibility, category_id, tags, revision)
         IS NOT (@name, @description, @visibility, @category, @tags, @next)`,
    ).run({
      id,
      name: input.name,
      description: input.description,
      visibility: input.visibility,
      category: input.categoryId ?? null,
      tags: JSON.stringify(input.tags),
      next,
      now: Date.now(),
    });
    dropOldRevisions(db, id);
  });
  return skillById(db, id)!;
}

export const deleteSkill = (db: Database, id: string) => db.prepare('DELETE FROM skills WHERE id = ?').run(id);
