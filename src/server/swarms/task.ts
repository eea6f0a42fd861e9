/*
 * Reads and writes the rows of swarm_tasks. The reads share one query helper, which turns the
 * stored JSON text of blocked_by back into an array; saveTask does the reverse, so callers handle
 * plain lists of task ids. The readers differ in how many columns they fetch and in the filter
 * that they add to the swarm's id. saveTask takes a whole row and stamps updated_at itself, so a
 * change starts from a full TaskRow, not from a head.
 */
import type { SwarmRole, SwarmTask, SwarmTaskStatus } from '../../common/swarms';
import type { Database } from '../core/database';
import { putRow } from '../core/insert-row';
import type { CycleRow } from './cycle';
import { wakesOf } from './wake';

/** What the schedule needs of a task. */
export interface TaskHead {
  id: string;
  status: SwarmTaskStatus;
  priority: number;
  role_hint: SwarmRole | null;
  blocked_by: string[];
  owner_id: string | null;
}

export interface TaskRow extends TaskHead {
  swarm_id: string;
  cycles: number;
  updated_at: number;
  kind: string;
  title: string;
  spec: string;
  result_md: string | null;
}

type Stored<T> = Omit<T, 'blocked_by'> & { blocked_by: string };

/**
 * `columns` and `where` go into the SQL as they are, so they must be fixed text. What varies goes
 * through `values`, with the swarm's id first, since its placeholder comes first. `columns` must
 * include blocked_by, or JSON.parse gets undefined and throws.
 */
function selectTasks<T>(db: Database, columns: string, where: string, ...values: string[]): T[] {
  // By their numbers: "t10" comes after "t9".
  const order = 'ORDER BY length(id), id';
  return db
    .prepare<string[], Stored<T>>(`SELECT ${columns} FROM swarm_tasks WHERE swarm_id = ? ${where} ${order}`)
    .all(...values)
    .map((row) => ({ ...row, blocked_by: JSON.parse(row.blocked_by) }) as T);
}

/** Oldest first. */
export const tasksOf = (db: Database, swarmId: string) => selectTasks<TaskRow>(db, '*', '', swarmId);

export const taskHeadsOf = (db: Database, swarmId: string) =>
  selectTasks<TaskHead>(db, 'id, status, priority, role_hint, blocked_by, owner_id', '', swarmId);

export const taskById = (db: Database, swarmId: string, id: string): TaskRow | undefined =>
  selectTasks<TaskRow>(db, '*', 'AND id = ?', swarmId, id)[0];

export const taskHeldBy = (db: Database, agent: { id: string; swarm_id: string }): TaskRow | undefined =>
  selectTasks<TaskRow>(db, '*', "AND status = 'claimed' AND owner_id = ?", agent.swarm_id, agent.id)[0];

/** Whether the agent is still at the task of this cycle or, without one, at what woke it for this cycle. */
export function isAtTaskOf(db: Database, { swarm_id, agent_id, task_id, wake_upto }: CycleRow): boolean {
  const held = taskHeldBy(db, { id: agent_id, swarm_id });
  // Once either side names a task, both must name the same one: holding t4, or nothing, in a cycle
  // for t3 gives false. The wakes decide only when both are missing.
  if (held || task_id) return held?.id === task_id;
  return wakesOf(db, swarm_id).some((wake) => wake.agent_id === agent_id && wake.id <= wake_upto);
}

/** Adds the task, or replaces the one with its id. */
export const saveTask = (db: Database, task: Omit<TaskRow, 'updated_at'>) =>
  putRow(db, 'swarm_tasks', { ...task, blocked_by: JSON.stringify(task.blocked_by), updated_at: Date.now() });

export const isOpenTask = ({ status }: TaskHead) => status === 'pending' || status === 'claimed';

export const taskRecord = (task: TaskRow): SwarmTask => ({
  id: task.id,
  kind: task.kind,
  title: task.title,
  spec: task.spec,
  priority: task.priority,
  status: task.status,
  blockedBy: task.blocked_by,
  ownerAgentId: task.owner_id ?? undefined,
  roleHint: task.role_hint ?? undefined,
  resultMd: task.result_md ?? undefined,
  updatedAt: task.updated_at,
});
