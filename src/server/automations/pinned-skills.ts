import type { NamedSkill } from '../../common/automations';
import type { Database } from '../core/database';
import { conflict, notFound } from '../core/failure';
import type { PinnedSkill } from '../runs/automation-terms';
import { skillsFor } from '../skills/skill';
import type { AutomationRow } from './automation';
import { referencesIn } from './references';

/** The skills that the instructions name, as far as the person may read them. */
function namedSkills(
  db: Database,
  person: { id: string },
  { org_id, prompt }: Pick<AutomationRow, 'org_id' | 'prompt'>,
) {
  const { skills } = referencesIn(prompt);
  return skills.size === 0 ? [] : skillsFor(db, person, { id: org_id }).filter(({ id }) => skills.has(id));
}

interface Pin extends PinnedSkill {
  name: string;
  /** Who had this text before them when they chose it. */
  chosenBy: string;
}

/** The pins of the skills that the instructions name; with a `readerId` only of those that this person may read. */
export function pinsOf(
  db: Database,
  { id, org_id, prompt }: Pick<AutomationRow, 'id' | 'org_id' | 'prompt'>,
  readerId?: string,
): Pin[] {
  const { skills } = referencesIn(prompt);
  if (skills.size === 0) return [];
  const readable = readerId && namedSkills(db, { id: readerId }, { org_id, prompt }).map((skill) => skill.id);
  return db
    .prepare<[string], Pin>(
      `SELECT s.id, s.name, a.revision, a.chooser_id AS chosenBy FROM automation_skills a JOIN skills s ON s.id = a.skill_id
       WHERE a.automation_id = ?`,
    )
    .all(id)
    .filter((pin) => (readable ? readable.includes(pin.id) : skills.has(pin.id)));
}

const pin = (db: Database, automationId: string, { id, revision }: PinnedSkill, chosenBy: string) =>
  db.prepare('INSERT OR REPLACE INTO automation_skills VALUES (?, ?, ?, ?)').run(automationId, id, revision, chosenBy);

/** For those that an agent named, and that nobody has chosen yet: as far as the person can read the text at their pins. */
export function claimPins(db: Database, person: { id: string }, automation: AutomationRow): void {
  const claim = db.prepare(
    "UPDATE automation_skills SET chooser_id = ? WHERE automation_id = ? AND chooser_id = '' AND (skill_id, revision) = (?, ?)",
  );
  for (const { id, revision } of namedSkills(db, person, automation)) claim.run(person.id, automation.id, id, revision);
}

/** Pins the skills that new instructions name and `before` didn't. The others stay at their revision. */
export function pinNamedSkills(
  db: Database,
  person: { id: string },
  automation: AutomationRow,
  { before = '', chosenBy = person.id } = {},
): void {
  const known = referencesIn(before).skills;
  for (const skill of namedSkills(db, person, automation)) {
    if (!known.has(skill.id)) pin(db, automation.id, skill, chosenBy);
  }
}

/** For the automation's page, which offers the newer revisions. */
export function pinnedSkills(db: Database, person: { id: string }, automation: AutomationRow): NamedSkill[] {
  const pins = pinsOf(db, automation);
  return namedSkills(db, person, automation).map(({ id, name, revision }) => ({
    id,
    name,
    pinnedRevision: pins.find((each) => each.id === id)?.revision ?? 0,
    latestRevision: revision,
  }));
}

/** Moves a skill on to the revision that the person was shown. */
export function updatePinnedSkill(
  db: Database,
  person: { id: string },
  automation: AutomationRow,
  { id, revision }: PinnedSkill,
): void {
  const skill = namedSkills(db, person, automation).find((each) => each.id === id);
  if (!skill) throw notFound('The instructions don’t name that skill any more, or it isn’t shared with you.');
  if (skill.revision !== revision) throw conflict('That skill has changed once more. Look at it again, then update.');
  pin(db, automation.id, skill, person.id);
}
