import { z } from 'zod';
import { SKILL_ENTRY_FILE } from '../../common/skill-files';
import type { AttachedSkill } from '../../common/skills';
import { pageOffset, textPage } from '../agent-tools/text-page';
import { agentTool, type RoomToolSet, type ToolCaller } from '../agent-tools/tools';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { notFound } from '../core/failure';
import { automationOf } from '../runs/automation-terms';
import {
  dropOldRevisions,
  filesOf,
  SEEN_COLUMNS,
  type SeenSkill,
  type SkillRow,
  skillRecord,
  skillsFor,
} from './skill';

interface PinnedSkill {
  id: string;
  pinned: number;
  name: string;
  description: string;
  latestName: string;
}

/** The skills of an agent as they were at their pins, in the order in which they were attached. */
const pinnedSkills = (db: Database, agentId: string) =>
  db
    .prepare<[string], PinnedSkill>(
      `SELECT s.id, a.revision AS pinned, r.name, r.description, s.name AS latestName
       FROM agent_skills a JOIN skill_revisions r USING (skill_id, revision) JOIN skills s ON s.id = a.skill_id
       WHERE a.agent_id = ? ORDER BY a.attached_at, a.rowid`,
    )
    .all(agentId);

export const attachedSkills = (db: Database, person: { id: string }, agentId: string): AttachedSkill[] =>
  db
    .prepare<{ person: string; agentId: string }, SeenSkill & { pinned: number }>(
      `SELECT ${SEEN_COLUMNS}, a.revision AS pinned FROM agent_skills a JOIN skills s ON s.id = a.skill_id
       WHERE a.agent_id = @agentId ORDER BY a.attached_at, a.rowid`,
    )
    .all({ person: person.id, agentId })
    .map((row) => ({ skill: skillRecord(person, row), pinnedRevision: row.pinned, latestRevision: row.revision }));

/** Lets the agent read the newest revision. Attached a second time, it stays where it is pinned. */
export const attachSkill = (db: Database, agentId: string, { id, revision }: SkillRow) =>
  db
    .prepare('INSERT OR IGNORE INTO agent_skills (agent_id, skill_id, revision, attached_at) VALUES (?, ?, ?, ?)')
    .run(agentId, id, revision, Date.now());

export function pinToLatest(db: Database, agentId: string, skillId: string): void {
  const { changes } = db
    .prepare(
      `UPDATE agent_skills SET revision = (SELECT revision FROM skills WHERE id = skill_id)
       WHERE agent_id = ? AND skill_id = ?`,
    )
    .run(agentId, skillId);
  if (changes === 0) throw notFound('That skill isn’t attached to this agent any more.');
  dropOldRevisions(db, skillId);
}

export function detachSkill(db: Database, agentId: string, skillId: string): void {
  db.prepare('DELETE FROM agent_skills WHERE agent_id = ? AND skill_id = ?').run(agentId, skillId);
  dropOldRevisions(db, skillId);
}

/** What a run is told about the skills of its agent; nothing without any. */
export function skillsNote(db: Database, agentId: string): string | undefined {
  const skills = pinnedSkills(db, agentId).map(
    ({ name, description }) => `- ${name}${description && `: ${description}`}`,
  );
  if (skills.length === 0) return undefined;
  return `These skills are attached to you. Read those that fit the work with plove_read_skill before you begin:\n${skills.join('\n')}`;
}

/** Those that an automation's instructions name, as they were at its pins and as far as its person may read them now. */
function namedSkills(db: Database, { run, personId, orgId }: ToolCaller) {
  const { id: automationId = '', skillIds = [] } = automationOf(run) ?? {};
  if (skillIds.length === 0) return [];
  const readable = skillsFor(db, { id: personId }, { id: orgId }).map(({ id }) => id);
  return db
    .prepare<[string], PinnedSkill>(
      `SELECT s.id, a.revision AS pinned, r.name, r.description, s.name AS latestName
       FROM automation_skills a JOIN skill_revisions r USING (skill_id, revision) JOIN skills s ON s.id = a.skill_id
       WHERE a.automation_id = ?`,
    )
    .all(automationId)
    .filter(({ id }) => skillIds.includes(id) && readable.includes(id));
}

export function skillTools({ db }: ServerContext): RoomToolSet {
  const readSkill = agentTool({
    name: 'plove_read_skill',
    description:
      'Reads a skill that is attached to you or that your instructions name, by its name or id: instructions from your team for a kind of work. Without a file you get its SKILL.md and the names of its other files.',
    input: z.object({ skill: z.string(), file: z.string().optional(), offset: pageOffset }),
    effect: 'read',
    call(caller, { skill: wanted, file, offset }) {
      const attached = [...namedSkills(db, caller), ...pinnedSkills(db, caller.agentId)];
      const name = wanted.trim().toLowerCase();
      // People see a renamed skill under its new name, and may call it so.
      const skill =
        attached.find((each) => each.id === wanted || each.name.toLowerCase() === name) ??
        attached.find((each) => each.latestName.toLowerCase() === name);
      if (!skill) {
        const names = attached.map((each) => `“${each.name}”`).join(', ');
        throw notFound(
          `There is no skill “${wanted}” attached to you. ${names ? `You have ${names}.` : 'You have none.'}`,
        );
      }
      const files = filesOf(db, skill.id, skill.pinned);
      const found = files.find(({ path }) => path === (file ?? SKILL_ENTRY_FILE));
      if (!found) throw notFound(`That skill has no file ${file}. It has ${files.map(({ path }) => path).join(', ')}.`);
      const others = files.filter(({ path }) => path !== found.path).map(({ path }) => `- ${path}`);
      if (file !== undefined || others.length === 0) return textPage(found.content, offset);
      return textPage(`${found.content}\n\nOther files of this skill:\n${others.join('\n')}`, offset);
    },
  });
  return {
    tools: [readSkill],
    origins: ['room', 'automation'],
    instructions: 'When a prompt names skills that are attached to you, read those that fit with plove_read_skill.',
  };
}
