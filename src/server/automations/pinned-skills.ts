import type { NamedSkill } from '../../common/automations';
import type { Database } from '../core/database';
import { conflict, notFound } from '../core/failure';
import { skillsFor } from '../skills/skill';
import type { AutomationRow } from './automation';
import { referencesIn } from './references';

/** The skills that the instructions name, as far as the person may read them. */
function namedSkills(
  db: Database,
  person: { id: string },
  { org_id, prompt }: Pick<AutomationRow, 'org_id' | 'prompt'>,
) {
  const ids = referencesIn(prompt).skillIds;
  return ids.length === 0 ? [] : skillsFor(db, person, { id: org_id }).filter(({ id }) => ids.includes(id));
}

const pin = (db: Database, automationId: string, skillId: string, revision: number) =>
  db.prepare('INSERT OR REPLACE INTO automation_skills VALUES (?, ?, ?)').run(automationId, skillId, revision);

/** Pins the skills that new instructions name and `before` didn't. The others stay at their revision. */
export function pinNamedSkills(db: Database, person: { id: string }, automation: AutomationRow, before = ''): void {
  const known = referencesIn(before).skillIds;
  for (const { id, revision } of namedSkills(db, person, automation)) {
    if (!known.includes(id)) pin(db, automation.id, id, revision);
  }
}

/** For the automation's page, which offers the newer revisions. */
export function pinnedSkills(db: Database, person: { id: string }, automation: AutomationRow): NamedSkill[] {
  const pinnedAt = db.prepare<string[], number>(
    'SELECT revision FROM automation_skills WHERE automation_id = ? AND skill_id = ?',
  );
  return namedSkills(db, person, automation).map(({ id, name, revision }) => ({
    id,
    name,
    pinnedRevision: pinnedAt.pluck().get(automation.id, id) ?? 0,
    latestRevision: revision,
  }));
}

/** Moves a skill on to the revision that the person was shown. */
export function updatePinnedSkill(
  db: Database,
  person: { id: string },
  automation: AutomationRow,
  { id, revision }: { id: string; revision: number },
): void {
  const skill = namedSkills(db, person, automation).find((each) => each.id === id);
  if (!skill) throw notFound('The instructions don’t name that skill any more, or it isn’t shared with you.');
  if (skill.revision !== revision) throw conflict('That skill has changed once more. Look at it again, then update.');
  pin(db, automation.id, id, revision);
}
