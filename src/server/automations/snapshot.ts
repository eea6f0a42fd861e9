import {
  type Automation,
  type AutomationApproval,
  type AutomationEvent,
  type AutomationListItem,
  type AutomationRun,
  type AutomationSnapshot,
  type EventNotificationRule,
  isSendableDraft,
  NEWEST_EVENTS,
  quotesEvent,
  type RunTargetRoom,
} from '../../common/automations';
import { fullToolName } from '../../common/integrations';
import { mayInRoom } from '../../common/room-rights';
import { isPersonalOrganizationId } from '../../common/workspaces';
import type { Person, ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { grouped } from '../core/grouped';
import type { DocRow } from '../docs/doc';
import { docAccess } from '../docs/rights';
import { routeOfConnection } from '../integrations/connection';
import { liveRooms, roomAccess } from '../rooms/room';
import { liveSeatsIn, seatsOf } from '../rooms/seat';
import { skillsOfOthers } from '../skills/agent-skills';
import { absenceOfRun } from './absence';
import { activityOf } from './activity';
import { pendingApprovalOf } from './approval';
import { type AutomationRow, automationsIn } from './automation';
import { type DraftHead, draftRecords, draftsOfRuns, unsentDraftsIn } from './drafts';
import { lostSkillsNote } from './lost-skills';
import { heldWritesNote, othersParts, sharedOnlyNote } from './others-parts';
import { pinnedSkills } from './pinned-skills';
import { docsOfRuns } from './prompt';
import { mayManage, seesRun } from './rights';
import { automationRunById, RUN_HEAD, type RunHead } from './run';
import { type TriggerRow, triggerRecord, triggersOf } from './trigger';

const MAX_RUNS = 50;
/** Left out or cancelled before its turn: no run that people would look for. */
const NEVER_BEGAN = "status = 'cancelled' AND started_at IS NULL";
/** For a result, at each poll. */
const MAX_SEARCHED = 2000;

type InRoom = { room_id: string | null };

/** `seesRun` for the many runs of one request. */
function sightOf(db: Database, person: Person): (run: InRoom) => boolean {
  const known = new Map<string | null, boolean>();
  return (run) => {
    if (!known.has(run.room_id)) known.set(run.room_id, seesRun(db, person, run));
    return known.get(run.room_id)!;
  };
}

const byAutomation = <T extends { automation_id: string }>(rows: T[]) =>
  new Map(grouped(rows, (row) => row.automation_id));
const byRun = (drafts: DraftHead[]) => new Map(grouped(drafts, ({ run_id }) => run_id));

/** Of its runs, the newest first, it names the last that has begun. */
const automationRecord = (row: AutomationRow, runs: RunHead[]): Automation => ({
  id: row.id,
  orgId: isPersonalOrganizationId(row.org_id) ? null : row.org_id,
  name: row.name,
  prompt: row.prompt,
  promptVersion: row.prompt_version,
  mode: row.mode,
  enabled: row.enabled === 1,
  notificationOnly: row.notification_only === 1,
  executorBackend: row.backend,
  executorModelId: row.model_id,
  executorMachineId: row.machine_id,
  toolScopes: JSON.parse(row.tool_scopes),
  policy: {
    maxRunsPerDay: row.max_runs_per_day,
    approvalTtlHours: row.approval_ttl_hours,
    maxRunMinutes: row.max_run_minutes,
  },
  actions: JSON.parse(row.actions),
  updatedAt: row.updated_at,
  lastRunAt: runs.find(({ started_at }) => started_at !== null)?.started_at ?? null,
});

/** `drafts` are those of the run that the reader may see. */
export const runRecord = (run: RunHead, isSeen: boolean, drafts: DraftHead[] = []): AutomationRun => ({
  id: run.id,
  status: run.status,
  source: run.source,
  createdAt: run.created_at,
  startedAt: run.started_at,
  finishedAt: run.finished_at,
  summary: (isSeen && run.summary) || undefined,
  error: (isSeen && run.error) || undefined,
  openDrafts: drafts.filter(isSendableDraft).length,
  executorBackend: run.backend,
});

function approvalsOf(db: Database, runs: RunHead[]): AutomationApproval[] {
  return runs
    .flatMap(({ id, status }) => (status === 'awaiting_approval' && pendingApprovalOf(db, id)) || [])
    .map(({ id, run_id, provider, tool, connection_id, args, created_at, expires_at }) => ({
      id,
      runId: run_id,
      toolName: fullToolName(provider, tool),
      route: routeOfConnection(db, connection_id),
      detail: args === '{}' ? '' : JSON.stringify(JSON.parse(args), null, 2),
      createdAt: created_at,
      expiresAt: expires_at,
    }));
}

/** The same few statements however many automations the workspace has. */
function itemsIn(db: Database, person: Person, orgId: string, areRules: boolean): AutomationListItem[] {
  const sees = sightOf(db, person);
  const all = <T>(sql: string) => db.prepare<[object], T>(sql).all({ orgId });
  const triggers = byAutomation(
    all<TriggerRow>(
      'SELECT t.* FROM automations a JOIN automation_triggers t ON t.automation_id = a.id WHERE a.org_id = @orgId ORDER BY t.rowid',
    ),
  );
  const runsOf = byAutomation(
    all<RunHead>(
      `SELECT ${RUN_HEAD} FROM automation_runs r WHERE seq IN (
         SELECT (SELECT seq FROM automation_runs WHERE automation_id = a.id AND NOT (${NEVER_BEGAN}) ORDER BY seq DESC LIMIT 1)
           FROM automations a WHERE org_id = @orgId
         UNION ALL SELECT (SELECT seq FROM automation_runs WHERE automation_id = a.id AND started_at IS NOT NULL ORDER BY seq DESC LIMIT 1)
           FROM automations a WHERE org_id = @orgId
         UNION ALL SELECT seq FROM automations a CROSS JOIN automation_runs live INDEXED BY live_automation_runs
           ON live.automation_id = a.id AND step IS NOT NULL WHERE a.org_id = @orgId
       ) ORDER BY seq DESC`,
    ),
  );
  const draftsOf = byAutomation(unsentDraftsIn(db, orgId).filter(sees));
  return automationsIn(db, orgId)
    .filter(({ notification_only }) => (notification_only === 1) === areRules)
    .map((row) => {
      const [runs, drafts] = [runsOf.get(row.id) ?? [], draftsOf.get(row.id) ?? []];
      const ofRun = byRun(drafts);
      return {
        automation: automationRecord({ ...row, prompt: '' }, runs),
        triggers: (triggers.get(row.id) ?? []).map(triggerRecord),
        runs: runs.map((run) => runRecord(run, sees(run), ofRun.get(run.id))),
        approvals: approvalsOf(db, runs.filter(sees)),
        openDrafts: drafts.filter(isSendableDraft).length,
      };
    });
}

export const listAutomations = (db: Database, person: Person, orgId: string) => itemsIn(db, person, orgId, false);

export const listRules = (db: Database, person: Person, orgId: string): EventNotificationRule[] =>
  itemsIn(db, person, orgId, true).map(({ automation, triggers }) => ({ automation, triggers }));

function runsAs(db: Database, person: Person, automation: AutomationRow): AutomationSnapshot['runsAs'] {
  const { room_id, agent_id, actor_id } = automation;
  if (!room_id) return undefined;
  const room = roomAccess(db, person, room_id)?.room;
  if (!room) return { roomId: room_id, roomName: 'a private session', agentLabel: 'An agent' };
  const agentLabel = seatsOf(db, room_id).find(({ id }) => id === agent_id)?.label ?? 'A removed agent';
  const unread = othersParts(db, automation).length > 0 ? [] : skillsOfOthers(db, agent_id!, actor_id);
  return {
    roomId: room_id,
    roomName: room.name,
    agentId: agent_id!,
    agentLabel,
    ...(unread.length > 0 && { unread }),
  };
}

/** The one that is kept up to date, or that of the last run. */
function trackingDocFor(db: Database, person: Person, { id, actor_id }: AutomationRow) {
  const doc = docsOfRuns(db, id, actor_id).reduce<DocRow | undefined>(
    (latest, each) => (latest && latest.updated_at > each.updated_at ? latest : each),
    undefined,
  );
  if (!doc || !docAccess(db, person, doc.id)) return undefined;
  return { id: doc.id, title: doc.title, updatedAt: doc.updated_at, version: doc.version };
}

export function eventsOf(db: Database, person: Person, automation: AutomationRow, limit = -1): AutomationEvent[] {
  const sees = sightOf(db, person);
  return activityOf(db, automation.id, limit).map((entry) => ({
    id: String(entry.seq),
    kind: entry.kind,
    // An event that has no run yet belongs to where it will run.
    message: (sees(entry) && (!quotesEvent(entry.kind) || sees(automation)) && entry.message) || undefined,
    runId: entry.run_id ?? undefined,
    createdAt: entry.created_at,
  }));
}

/** It is polled, so it reads no more of a long history than it shows. */
export function snapshotOf(ctx: ServerContext, person: Person, automation: AutomationRow): AutomationSnapshot {
  const { db } = ctx;
  const { id } = automation;
  const sees = sightOf(db, person);
  const heads = (rest: string) =>
    db.prepare<[string], RunHead>(`SELECT ${RUN_HEAD} FROM automation_runs r ${rest}`).all(id);
  const live = (which: string) =>
    heads(`INDEXED BY live_automation_runs WHERE automation_id = ? AND step IS NOT NULL AND ${which}`);
  const newest = heads(`WHERE automation_id = ? ORDER BY seq DESC LIMIT ${MAX_RUNS}`);
  // The run at work is the oldest of a long queue, and must still be there to watch and to cancel.
  const atWork = live("step IN ('agent', 'calling')").filter(({ seq }) => seq < newest.at(-1)!.seq);
  // So must the latest result, behind all the runs that were left out while a machine was away.
  const results =
    newest.length < MAX_RUNS || newest.some(({ summary }) => summary !== null)
      ? []
      : heads(`WHERE seq = (SELECT max(seq) FROM (SELECT seq, summary FROM automation_runs WHERE automation_id = ?
                 ORDER BY seq DESC LIMIT ${MAX_SEARCHED}) WHERE summary IS NOT NULL)`);
  const behind = [...atWork, ...results].sort((a, b) => b.seq - a.seq);
  const runs = [...newest.slice(0, MAX_RUNS - behind.length), ...behind];
  const asking = live("step = 'asking'");
  const shownIds = runs.map((run) => run.id);
  const older = unsentDraftsIn(db, automation.org_id).filter(
    (draft) => draft.automation_id === id && !shownIds.includes(draft.run_id),
  );
  const drafts = [...older, ...draftsOfRuns(db, shownIds)].filter(sees);
  const ofRun = byRun(drafts);
  const withResult = runs.find((run) => run.summary !== null && sees(run));
  return {
    automation: automationRecord(automation, runs),
    triggers: triggersOf(db, id).map(triggerRecord),
    runs: runs.map((run) => ({
      ...runRecord(run, sees(run), ofRun.get(run.id)),
      ...(sees(run) && { absence: absenceOfRun(ctx, run) }),
      ...(run === withResult && { outputText: automationRunById(db, run.id)!.output! }),
    })),
    approvals: approvalsOf(db, asking.filter(sees)),
    events: eventsOf(db, person, automation, NEWEST_EVENTS),
    drafts: draftRecords(db, drafts),
    canManage: mayManage(db, person, automation),
    runsAs: runsAs(db, person, automation),
    trackingDoc: trackingDocFor(db, person, automation),
    skills: pinnedSkills(db, person, automation),
    lostSkills: lostSkillsNote(db, automation),
    sharedOnly: sharedOnlyNote(db, automation),
    heldWrites: heldWritesNote(db, automation),
  };
}

/** The rooms that the person can post in, each with the agents that they may direct. */
export function runTargets(db: Database, person: Person, orgId: string): RunTargetRoom[] {
  const seats = new Map(grouped(liveSeatsIn(db, orgId), ({ room_id }) => room_id));
  return liveRooms(db, person, orgId)
    .filter(({ role }) => role !== 'viewer')
    .sort((a, b) => b.room.active_at - a.room.active_at)
    .map(({ room, ...standing }) => ({
      id: room.id,
      name: room.name,
      agents: (seats.get(room.id) ?? [])
        .filter(({ driver_id }) => {
          const drivesAgent = driver_id === person.id;
          return mayInRoom('direct', { ...standing, controlMode: room.control_mode, drivesAgent });
        })
        .map(({ id, label }) => ({ id, label })),
    }));
}
