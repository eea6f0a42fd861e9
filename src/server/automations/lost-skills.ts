import { nameSome } from '../../common/names';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { afterCommit } from '../core/transaction';
import { findSkill } from '../skills/skill';
import { addActivity } from './activity';
import type { AutomationRow } from './automation';
import { referencesIn } from './references';
import { notifyOfTrouble } from './troubles';

const canRead = (db: Database, { actor_id, org_id }: AutomationRow, skillId: string) =>
  findSkill(db, { id: actor_id }, org_id, skillId) !== undefined;

const withoutSkills = (names: string[]) =>
  `Runs go on without ${nameSome(names.map((name) => `“${name}”`))}: deleted, or not shared with the person they act as.`;

/** What an automation's page says of skills that its instructions name and its runs can't read. */
export function lostSkillsNote(db: Database, automation: AutomationRow): string | undefined {
  const lost = [...referencesIn(automation.prompt).skills].filter(([id]) => !canRead(db, automation, id));
  return lost.length > 0 ? withoutSkills(lost.map(([, name]) => name)) : undefined;
}

/** Before a skill is changed or deleted: whoever relies on an automation hears it when its runs can't read it afterwards. */
export function followSkill(ctx: ServerContext, skillId: string): void {
  const { db } = ctx;
  const readers = db
    .prepare<[string], AutomationRow>(
      `SELECT * FROM automations WHERE is_deleted = 0
         AND id IN (SELECT automation_id FROM automation_skills WHERE skill_id = ?)`,
    )
    .all(skillId)
    .filter((automation) => canRead(db, automation, skillId));
  afterCommit(ctx, () => {
    for (const automation of readers) {
      const name = referencesIn(automation.prompt).skills.get(skillId);
      if (!name || canRead(db, automation, skillId)) continue;
      const body = withoutSkills([name]);
      addActivity(db, automation.id, 'updated', body);
      notifyOfTrouble(ctx, automation, { title: `${automation.name} has lost a skill`, body, tab: 'overview' });
    }
  });
}
