import { SKILL_CATEGORIES, type SkillInput } from '../../common/api/skills';
import type { Skill, SkillFile, SkillPublisher, SkillVisibility } from '../../common/skills';
import type { OrgRole } from '../../common/workspaces';
import type { Person } from '../core/app';
import type { Database } from '../core/database';
import { badInput, forbidden, notFound } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import { transaction } from '../core/transaction';
import { updateRow } from '../core/update-row';
import { isManager, type Workspace, workspaceOf } from '../workspaces/workspace-of';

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
  file_count: number;
  /** A `SkillSource` as JSON. */
  source: string | null;
  created_at: number;
  updated_at: number;
}

/** Where an imported skill comes from. */
export interface SkillSource extends Pick<Skill, 'publisher' | 'license' | 'sourceRef' | 'sourceCommit' | 'sourceUrl'> {
  sourceProvider: 'github' | 'upload';
  sourceName: string;
}

/** A skill with what its record needs for one person. */
export interface SeenSkill extends SkillRow {
  owner_name: string | null;
  installs: number;
  /** The person's, in the skill's own workspace. */
  role: OrgRole | null;
}

const ROLE = '(SELECT role FROM members WHERE org_id = s.org_id AND person_id = @person)';

/** The columns of a `SeenSkill`, from `skills s` and for `@person`. */
export const SEEN_COLUMNS = `s.*, ${ROLE} AS role, (SELECT name FROM people WHERE id = s.owner_id) AS owner_name,
  (SELECT count(*) FROM agent_skills WHERE skill_id = s.id)
    -- An automation keeps the pin of a skill that its instructions don't name any more.
    + (SELECT count(*) FROM automation_skills JOIN automations a ON a.id = automation_id
       WHERE skill_id = s.id AND is_deleted = 0 AND instr(replace(prompt, '\\', ''), '(id ' || s.id || ')') > 0) AS installs`;

export const filesOf = (db: Database, skillId: string, revision: number): SkillFile[] => {
  const row = db
    .prepare<unknown[], { files: string }>('SELECT files FROM skill_revisions WHERE skill_id = ? AND revision = ?')
    .get(skillId, revision);
  return row ? JSON.parse(row.files) : [];
};

/**
 * Everybody sees what comes with the server and what is public, the people of a workspace also what it shares, and each
 * person their own, except what they shared with a team that they have left.
 */
const VISIBLE = `(owner_id IS NULL OR visibility = 'public' OR (visibility = 'workspace' AND org_id = @org)
  OR (owner_id = @person AND (visibility = 'private' OR ${ROLE} IS NOT NULL)))`;

type Viewer = { person: string; org: string };

/** The skills that a person can use in a workspace. */
export const skillsFor = (db: Database, person: { id: string }, org: { id: string }): SeenSkill[] =>
  db
    .prepare<Viewer, SeenSkill>(
      `SELECT ${SEEN_COLUMNS} FROM skills s WHERE ${VISIBLE} ORDER BY owner_id IS NOT NULL, name COLLATE NOCASE, id`,
    )
    .all({ person: person.id, org: org.id });

/** The publishers of those skills by name, each as its newest import has it. */
export const publishersFor = (db: Database, person: { id: string }, org: { id: string }): SkillPublisher[] =>
  db
    .prepare<Viewer, { publisher: string }>(
      `SELECT source -> 'publisher' AS publisher, max(created_at) FROM skills s
       WHERE source ->> '$.publisher.id' IS NOT NULL AND ${VISIBLE}
       GROUP BY source ->> '$.publisher.id' ORDER BY lower(source ->> '$.publisher.name')`,
    )
    .all({ person: person.id, org: org.id })
    .map(({ publisher }) => JSON.parse(publisher));

export const findSkill = (db: Database, person: { id: string }, orgId: string, id: string) =>
  db
    .prepare<Viewer & { id: string }, SeenSkill>(`SELECT ${SEEN_COLUMNS} FROM skills s WHERE id = @id AND ${VISIBLE}`)
    .get({ person: person.id, org: orgId, id });

export function visibleSkill(db: Database, person: { id: string }, orgId: string, id: string): SeenSkill {
  const skill = findSkill(db, person, orgId, id);
  if (!skill) throw notFound('That skill doesn’t exist, or it isn’t shared with you.');
  return skill;
}

/** A private skill is its owner's. A shared one is its workspace's: for the managers, and the owner while a member. */
function mayManage(person: { id: string }, { owner_id, visibility, role }: SeenSkill): boolean {
  const isOwner = owner_id === person.id;
  if (visibility === 'private') return isOwner;
  return role !== null && (isOwner || isManager({ role }));
}

export function managedSkill(db: Database, person: { id: string }, orgId: string, id: string): SeenSkill {
  const skill = visibleSkill(db, person, orgId, id);
  if (!mayManage(person, skill)) {
    throw forbidden('Only an admin of its workspace, or its owner while a member there, can change this skill.');
  }
  return skill;
}

export const categoryName = (categoryId: string | null | undefined): string =>
  SKILL_CATEGORIES.find(({ id }) => id === categoryId)?.name ?? '';

/** A skill as the person sees it in a list. */
export function skillRecord(person: { id: string }, row: SeenSkill): Skill {
  const isBuiltin = row.owner_id === null;
  const source: SkillSource | null = JSON.parse(row.source ?? 'null');
  return {
    id: row.id,
    name: row.name,
    description: row.description,
    visibility: row.visibility,
    categoryId: row.category_id ?? undefined,
    category: categoryName(row.category_id),
    tags: JSON.parse(row.tags),
    isMine: row.owner_id === person.id,
    isBuiltin,
    origin: isBuiltin ? 'builtin' : source ? 'imported' : 'created',
    installCount: row.installs,
    fileCount: row.file_count,
    updatedAt: row.updated_at,
    createdByLabel: row.owner_name ?? undefined,
    canManage: mayManage(person, row),
    ...(source ?? { publisher: null, sourceProvider: null }),
  };
}

/** A single skill with its files. The caller has checked the right. */
export function skillWithFiles(db: Database, person: { id: string }, id: string): Skill {
  const row = db
    .prepare<{ person: string; id: string }, SeenSkill>(`SELECT ${SEEN_COLUMNS} FROM skills s WHERE id = @id`)
    .get({ person: person.id, id })!;
  return { ...skillRecord(person, row), files: filesOf(db, id, row.revision) };
}

/** Forgets the revisions that neither an agent, an automation nor anybody else can come to read. */
export const dropOldRevisions = (db: Database, skillId: string) =>
  db
    .prepare(
      `DELETE FROM skill_revisions WHERE skill_id = @id AND revision < (SELECT revision FROM skills WHERE id = @id)
         AND revision NOT IN (SELECT revision FROM agent_skills WHERE skill_id = @id
           UNION ALL SELECT revision FROM automation_skills WHERE skill_id = @id
           -- A run goes on with what it began with.
           UNION ALL SELECT read.value ->> 'revision' FROM automation_runs r INDEXED BY live_automation_runs,
             json_each(r.settings, '$.skills') read WHERE r.step IS NOT NULL AND read.value ->> 'id' = @id)`,
    )
    .run({ id: skillId });

const insertRevision = (db: Database, id: string, revision: number, { name, description, files }: SkillInput) =>
  insertRow(db, 'skill_revisions', { skill_id: id, revision, name, description, files: JSON.stringify(files) });

const columnsOf = ({ name, description, visibility, categoryId = null, tags, files }: SkillInput) => ({
  name,
  description,
  visibility,
  category_id: categoryId,
  tags: JSON.stringify(tags),
  file_count: files.length,
});

type Origin = Pick<SkillRow, 'id'> & Partial<Pick<SkillRow, 'org_id' | 'owner_id' | 'source'>>;

export function addSkill(db: Database, origin: Origin, input: SkillInput): void {
  const dates = { created_at: Date.now(), updated_at: Date.now() };
  transaction({ db }, () => {
    insertRow<SkillRow>(db, 'skills', { ...origin, ...columnsOf(input), revision: 1, ...dates });
    insertRevision(db, origin.id, 1, input);
  });
}

function requireSharable(workspace: Workspace): void {
  if (workspace.isPersonal) throw badInput('Nobody shares your personal workspace. Choose private or public.');
}

/** Answers the new skill's id. */
export function createSkill(
  db: Database,
  person: Person,
  workspace: Workspace,
  input: SkillInput,
  source?: string,
): string {
  if (input.visibility === 'workspace') requireSharable(workspace);
  const id = newId('skill_');
  addSkill(db, { id, org_id: workspace.id, owner_id: person.id, source }, input);
  return id;
}

/**
 * A change of what agents read makes a new revision; they go on with the one that they are pinned to. Saved as it was, a
 * skill keeps its date: those that come with the server are saved at each start.
 */
export function saveSkill(db: Database, { id, revision, name, description }: SkillRow, input: SkillInput): void {
  const isChanged =
    name !== input.name ||
    description !== input.description ||
    JSON.stringify(input.files) !== JSON.stringify(filesOf(db, id, revision));
  const next = isChanged ? revision + 1 : revision;
  transaction({ db }, () => {
    if (isChanged) insertRevision(db, id, next, input);
    if (updateRow(db, 'skills', id, { ...columnsOf(input), revision: next }))
      updateRow(db, 'skills', id, { updated_at: Date.now() });
    dropOldRevisions(db, id);
  });
}

/** A person's save, made while they look at `workspace`. */
export function changeSkill(db: Database, person: Person, workspace: Workspace, skill: SeenSkill, input: SkillInput) {
  // It would be its author's alone, who may have left the team, and the manager couldn't undo that.
  if (input.visibility === 'private' && skill.owner_id !== person.id) {
    throw forbidden('Only its author can make this skill private, which takes it away from the team.');
  }
  if (input.visibility === 'workspace' && skill.visibility !== 'workspace') {
    if (skill.org_id !== workspace.id) {
      throw badInput('This skill belongs to another workspace, and can be shared only with the team it was made in.');
    }
    requireSharable(workspace);
  }
  transaction({ db }, () => {
    // A private skill leaves a team with its owner, who would else lose it to that team by making it public.
    if (skill.role === null) {
      updateRow(db, 'skills', skill.id, { org_id: workspaceOf(db, person, 'personal').id });
    }
    saveSkill(db, skill, input);
  });
}

export const deleteSkill = (db: Database, id: string) => db.prepare('DELETE FROM skills WHERE id = ?').run(id);
