import type { AutomationRunStatus } from '../../common/automations';
import type { AgentBackendKind } from '../../common/worker';
import type { Database } from '../core/database';
import { updateRow } from '../core/update-row';
import type { PinnedSkill } from '../runs/automation-terms';
import type { Settings } from './automation';
import type { Payload } from './event-record';

/** What lists read of a run. */
export interface RunHead {
  seq: number;
  id: string;
  automation_id: string;
  source: 'manual' | 'schedule' | 'composio';
  status: AutomationRunStatus;
  backend: AgentBackendKind;
  room_id: string | null;
  created_at: number;
  started_at: number | null;
  finished_at: number | null;
  summary: string | null;
  error: string | null;
  step: 'waiting' | 'agent' | 'asking' | 'calling' | null;
  /** That of a run which has ended is still to hand out its files. */
  job_id: string | null;
  /** Its newest agent run. */
  turn_id: string | null;
}

export const RUN_HEAD =
  'r.seq, r.id, r.automation_id, r.source, r.status, r.backend, r.room_id, r.created_at, r.started_at, r.finished_at, r.summary, r.error, r.step, r.job_id, r.turn_id';

export interface AutomationRunRow extends RunHead {
  org_id: string;
  trigger_id: string | null;
  scheduled_for: number | null;
  concurrency_key: string | null;
  time_left_ms: number | null;
  deadline_at: number | null;
  settings: string | null;
  event: string | null;
  answer: string | null;
  output: string | null;
}

export interface RunSettings extends Settings {
  actor_id: string;
  /** Runs that began before these were kept have neither. */
  has_own_orders?: boolean;
  skills?: PinnedSkill[];
  prompt_by?: string;
  actions_by?: string;
  files: { id: string; name: string }[];
}

/** Of a run that has begun. */
export const settingsOfRun = ({ settings }: AutomationRunRow): RunSettings => JSON.parse(settings!);
export const eventOfRun = ({ event }: AutomationRunRow): Payload | null => JSON.parse(event ?? 'null');

export const automationRunById = (db: Database, id: string) =>
  db.prepare<[string], AutomationRunRow>('SELECT * FROM automation_runs WHERE id = ?').get(id);

export const updateRun = (db: Database, id: string, changes: Partial<AutomationRunRow>) =>
  updateRow(db, 'automation_runs', id, changes);

export const liveRunsOf = (db: Database, automationId: string) =>
  db
    .prepare<[string], AutomationRunRow>(
      'SELECT * FROM automation_runs INDEXED BY live_automation_runs WHERE automation_id = ? AND step IS NOT NULL',
    )
    .all(automationId);

/** A run of its agent: after an approval the agent goes on in another one. */
export interface AgentRunRow {
  id: string;
  prompt: string;
}

export const agentRunsOf = (db: Database, runId: string) =>
  db
    .prepare<[string], AgentRunRow>('SELECT id, prompt FROM automation_turns WHERE run_id = ? ORDER BY rowid')
    .all(runId);

/** Adds the agent run that has just been started; its time runs from now. */
export function addAgentRun(db: Database, run: AutomationRunRow, { id, prompt }: AgentRunRow): void {
  db.prepare('INSERT INTO automation_turns (id, run_id, prompt) VALUES (?, ?, ?)').run(id, run.id, prompt);
  updateRun(db, run.id, { turn_id: id, deadline_at: Date.now() + run.time_left_ms! });
}

/** For a prompt that has grown on its way to the agent. Answers it. */
export function savePrompt(db: Database, agentRunId: string, prompt: string): string {
  updateRow(db, 'automation_turns', agentRunId, { prompt });
  return prompt;
}
