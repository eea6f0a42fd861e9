import { personById } from '../accounts/people';
import type { Database } from '../core/database';
import { holdsAutomations } from '../integrations/policy';
import { isManager, roleIn } from '../workspaces/workspace-of';
import { type AutomationRow, updateAutomation } from './automation';
import { claimPins, pinsOf } from './pinned-skills';

/** What the runs work by, as what its writer did. */
const partsOf = (db: Database, automation: AutomationRow): { done: string; by: string }[] => [
  { done: 'wrote the instructions', by: automation.prompt_by },
  { done: 'chose the settings', by: automation.settings_by },
  ...pinsOf(db, automation, automation.actor_id).map(({ name, chosenBy }) => ({
    done: `chose the text of “${name}”`,
    by: chosenBy,
  })),
];

/**
 * What somebody else decided last than the person as whom the runs act. Only without any of it do runs have that
 * person's own accounts and private docs: else another's words would reach them.
 */
export const othersParts = (db: Database, automation: AutomationRow) =>
  automation.notification_only ? [] : partsOf(db, automation).filter(({ by }) => by !== automation.actor_id);

/** Why the runs have only what the team shares, for the automation's page. */
export function sharedOnlyNote(db: Database, automation: AutomationRow): string | undefined {
  const parts = othersParts(db, automation);
  if (parts.length === 0) return undefined;
  // Whoever resumes it answers for it.
  if (!automation.enabled && parts.every(({ by }) => by === '')) return 'An agent made this automation.';
  const nameOf = (id: string) => (id === '' ? 'an agent' : (personById(db, id)?.name ?? 'somebody else'));
  const reasons = parts.map(({ done, by }) => `${nameOf(by)} ${done}`).join(', ');
  return `Runs act as ${nameOf(automation.actor_id)}, but use only what the team shares, since ${reasons}.`;
}

/** Whoever set it to "Automatic" expects it to write by itself. */
export function heldWritesNote(db: Database, automation: AutomationRow): string | undefined {
  const { mode, org_id, actor_id } = automation;
  if (mode !== 'auto' || !holdsAutomations(db, org_id)) return undefined;
  if (isManager({ role: roleIn(db, org_id, actor_id) }) && othersParts(db, automation).length === 0) return undefined;
  return 'What runs write to outside services waits for approval, by this workspace’s policy. An admin can change that for all automations, under Integrations → Policy.';
}

/** The person has read it and answers for it: for all, or only for what an agent made and nobody has read yet. */
export function answerFor(db: Database, person: { id: string }, automation: AutomationRow, onlyUnread = false): void {
  const isTheirs = (by: string) => !onlyUnread || by === '';
  const { id, prompt_by, settings_by, actions_by } = automation;
  updateAutomation(db, id, {
    ...(isTheirs(prompt_by) && { prompt_by: person.id }),
    ...(isTheirs(settings_by) && { settings_by: person.id }),
    ...(actions_by === '' && { actions_by: person.id }),
  });
  claimPins(db, person, automation);
}
