import type { ParsedAutomationInput, ParsedAutomationPatch } from '../../common/api/automations';
import type { NothingLeft } from '../../common/api/endpoint';
import { DEFAULT_AUTOMATION_POLICY } from '../../common/automations';
import { nameText } from '../../common/name-text';
import { notificationPreview } from '../../common/notification-preview';
import type { Person, ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import { isTimeZone } from '../core/time-zone';
import { transaction } from '../core/transaction';
import { notify } from '../notices/notify';
import { isManager, membersOf, workspaceOf } from '../workspaces/workspace-of';
import { addActivity } from './activity';
import { type AutomationRow, automationById, placeOf, type Settings, updateAutomation } from './automation';
import { answerFor, othersParts } from './others-parts';
import { pinNamedSkills, pinsOf, updatePinnedSkill } from './pinned-skills';
import { requireActions, requireReachable, requireRunner } from './rights';
import { cancelRuns, isQueued, requeueRuns } from './transitions';
import { armTriggers, checkTrigger, insertTrigger } from './trigger';
import { nameFiles } from './uploads';

// Schedules must be loaded for whatever can switch one on.

/** The paragraphs that name a skill, doc or file go on with its id, for the agent. */
const asRead = (prompt: string) => notificationPreview(prompt.replace(/ \(id (?:upl|\w+_).*/g, '.'));

function firstWords(prompt: string): string {
  const words = nameText.parse(asRead(prompt)).split(' ').slice(0, 8).join(' ');
  return notificationPreview(words, 60).replace(/[.,:;]$/, '') || 'Automation';
}

const timeZoneIn = ({ timezone }: { timezone?: string }) => (isTimeZone(timezone) ? timezone : undefined);

/** The settings with what a request says of them. */
function withChanges(before: Settings, patch: ParsedAutomationPatch): Settings {
  const { name = before.name, prompt = before.prompt, mode = before.mode, backend = before.backend, ...rest } = patch;
  const { modelId = before.model_id, machineId, roomId, roomAgentId, notificationOnly, policy = {}, ...more } = rest;
  // The last three are stored by themselves.
  const { toolScopes, actions, enabled, timezone, editedFrom, ...unstored } = more;
  unstored satisfies NothingLeft;
  const idOf = (wanted: string | null | undefined, held: string | null) =>
    wanted === undefined ? held : wanted || null;
  const scopes = toolScopes && [...new Set(toolScopes.filter(Boolean).map((scope) => scope.toLowerCase()))].sort();
  return {
    notification_only: notificationOnly === undefined ? before.notification_only : +notificationOnly,
    name: name || firstWords(prompt),
    prompt,
    mode,
    backend,
    model_id: modelId || 'auto',
    machine_id: idOf(machineId, before.machine_id),
    room_id: idOf(roomId, before.room_id),
    agent_id: idOf(roomAgentId, before.agent_id),
    tool_scopes: scopes ? JSON.stringify(scopes) : before.tool_scopes,
    max_runs_per_day: policy.maxRunsPerDay ?? before.max_runs_per_day,
    approval_ttl_hours: policy.approvalTtlHours ?? before.approval_ttl_hours,
    max_run_minutes: policy.maxRunMinutes ?? before.max_run_minutes,
    actions: actions ? JSON.stringify(actions) : before.actions,
  };
}

const BLANK: Settings = {
  notification_only: 0,
  name: '',
  prompt: '',
  mode: 'approval',
  backend: 'cursor',
  model_id: '',
  machine_id: null,
  room_id: null,
  agent_id: null,
  tool_scopes: '[]',
  max_runs_per_day: DEFAULT_AUTOMATION_POLICY.maxRunsPerDay,
  approval_ttl_hours: DEFAULT_AUTOMATION_POLICY.approvalTtlHours,
  max_run_minutes: DEFAULT_AUTOMATION_POLICY.maxRunMinutes,
  actions: '[]',
};

/** One that an agent makes for the person is paused, and they are told of it too. */
export function createAutomation(ctx: ServerContext, person: Person, input: ParsedAutomationInput, agent?: string) {
  const { db } = ctx;
  const orgId = workspaceOf(db, person, input.orgId).id;
  const settings = withChanges(BLANK, input);
  requireRunner(db, person, orgId, settings);
  requireActions(db, person, orgId, input.actions ?? []);
  requireReachable(ctx, settings);
  const triggers = input.triggers.map((wanted) => checkTrigger(ctx, person, orgId, wanted));
  return transaction(ctx, () => {
    // Nobody has read what an agent wrote.
    const writer = agent ? '' : person.id;
    const automation = insertRow<AutomationRow>(db, 'automations', {
      ...settings,
      id: newId('auto_'),
      org_id: orgId,
      owner_id: person.id,
      actor_id: person.id,
      prompt_by: writer,
      settings_by: writer,
      actions_by: writer,
      enabled: +!agent,
      timezone: timeZoneIn(input),
      updated_at: Date.now(),
    });
    const { id, name } = automation;
    nameFiles(db, person.id, id, settings.prompt);
    pinNamedSkills(db, person, automation, { chosenBy: writer });
    for (const [index, trigger] of triggers.entries()) insertTrigger(db, id, trigger, input.triggers[index]!.enabled);
    armTriggers(ctx, automation);
    addActivity(db, id, 'created', `${agent ? `${agent}, for ${person.name},` : person.name} created the automation.`);
    const notified = membersOf(ctx, orgId).filter((member) =>
      member.userId === person.id ? agent : isManager(member),
    );
    notify(
      ctx,
      notified.map(({ userId }) => userId),
      {
        kind: 'automation_created',
        title: `${agent ?? person.name} created the automation “${name}”`,
        body: agent ? 'It is paused until somebody has reviewed and resumed it.' : asRead(settings.prompt),
        href: placeOf(automation),
        orgId,
      },
    );
    return automation;
  });
}

/** Whoever says what the runs do, or where, lends them their own rights: else their words would reach another's. */
export function actAs(ctx: ServerContext, person: Person, automation: AutomationRow): void {
  requireRunner(ctx.db, person, automation.org_id, automation);
  if (!updateAutomation(ctx.db, automation.id, { actor_id: person.id })) return;
  const [others] = othersParts(ctx.db, automationById(ctx.db, automation.id)!);
  const limit = others ? ` Somebody else ${others.done}, so they use only what the team shares.` : '';
  addActivity(ctx.db, automation.id, 'updated', `Runs now act as ${person.name}.${limit}`);
  requeueRuns(ctx, automation.id);
}

const HOW_THEY_RUN = ['mode', 'tool_scopes', 'machine_id', 'room_id', 'agent_id', 'notification_only'];
const WHAT_POSTS_SAY = ['actions', 'name'];

function changeSettings(ctx: ServerContext, person: Person, before: AutomationRow, patch: ParsedAutomationPatch): void {
  const { db } = ctx;
  const { id } = before;
  const settings = withChanges(before, patch);
  const changed = (Object.keys(settings) as (keyof Settings)[]).filter((key) => settings[key] !== before[key]);
  if (changed.length === 0) return;
  const actionsBefore = JSON.parse(before.actions);
  requireActions(db, person, before.org_id, patch.actions ?? [], actionsBefore);
  const hasOtherWebhook = changed.includes('room_id') || changed.includes('notification_only');
  requireReachable(ctx, settings, hasOtherWebhook ? [] : actionsBefore);
  const hasNewPrompt = changed.includes('prompt');
  const runsOtherwise = changed.some((key) => HOW_THEY_RUN.includes(key));
  if (hasNewPrompt) nameFiles(db, person.id, id, settings.prompt);
  updateAutomation(db, id, {
    ...settings,
    prompt_version: before.prompt_version + +hasNewPrompt,
    // They had the settings before them too, and with new instructions the whole text.
    prompt_by: hasNewPrompt ? person.id : undefined,
    settings_by: hasNewPrompt || runsOtherwise ? person.id : undefined,
    actions_by: changed.some((key) => WHAT_POSTS_SAY.includes(key)) ? person.id : undefined,
    timezone: timeZoneIn(patch),
    updated_at: Math.max(Date.now(), before.updated_at + 1),
  });
  if (hasNewPrompt) pinNamedSkills(db, person, { ...before, ...settings }, { before: before.prompt });
  addActivity(db, id, 'updated', `${person.name} changed the settings.`);
  if (hasNewPrompt || runsOtherwise) actAs(ctx, person, { ...before, ...settings });
  requeueRuns(ctx, id);
}

/** Whoever takes a skill's new text answers for what the runs do with it. */
export function updateSkill(
  ctx: ServerContext,
  person: Person,
  automation: AutomationRow,
  skill: { id: string; revision: number },
) {
  transaction(ctx, () => {
    updatePinnedSkill(ctx.db, person, automation, skill);
    addActivity(ctx.db, automation.id, 'updated', `${person.name} updated a skill.`);
    actAs(ctx, person, automation);
  });
}

/** The person has read all that others decided, as it was on their screen, and answers for it. */
export function takeOver(
  ctx: ServerContext,
  person: Person,
  automation: AutomationRow,
  seen: { updatedAt: number; skills: { id: string; revision: number }[] },
): void {
  if (automation.updated_at !== seen.updatedAt) {
    throw conflict('Somebody has changed this automation meanwhile. Read it again before you take it over.');
  }
  transaction(ctx, () => {
    for (const { id } of pinsOf(ctx.db, automation, person.id)) {
      const read = seen.skills.find((skill) => skill.id === id) ?? { id, revision: 0 };
      updatePinnedSkill(ctx.db, person, automation, read);
    }
    answerFor(ctx.db, person, automation);
    addActivity(ctx.db, automation.id, 'updated', `${person.name} took the automation over.`);
    actAs(ctx, person, automation);
  });
}

function setEnabled(ctx: ServerContext, person: Person, id: string, enabled: boolean): void {
  const { db } = ctx;
  if (!updateAutomation(db, id, { enabled: +enabled })) return;
  const automation = automationById(db, id)!;
  const adopts = enabled && automation.is_orphaned === 1;
  const kind = enabled ? 'resumed' : 'paused';
  addActivity(db, id, kind, `${person.name} ${kind} the automation${adopts ? ', and owns it now' : ''}.`);
  // What an agent made was paused for somebody to read.
  if (enabled) answerFor(db, person, automation, true);
  if (adopts || (enabled && automation.prompt_by === '')) actAs(ctx, person, automation);
  if (adopts) updateAutomation(db, id, { owner_id: person.id, is_orphaned: 0 });
  if (!enabled) cancelRuns(ctx, id, 'The automation was paused.', isQueued);
  armTriggers(ctx, automation);
}

export function changeAutomation(
  ctx: ServerContext,
  person: Person,
  automation: AutomationRow,
  patch: ParsedAutomationPatch,
) {
  transaction(ctx, () => {
    changeSettings(ctx, person, automation, patch);
    // One that an agent made has none until a person resumes it.
    if (!automation.timezone) updateAutomation(ctx.db, automation.id, { timezone: timeZoneIn(patch) });
    if (patch.enabled !== undefined) setEnabled(ctx, person, automation.id, patch.enabled);
  });
}
