import type { Database } from '../core/database';
import type { AgentRow } from './agent';
import { postAsAgent, postQuietly } from './board';
import type { Completion } from './cycle';
import { addSwarmEvent } from './event';
import { updateSwarm } from './swarm';
import { isOpenTask, saveTask, type TaskRow, taskHeadsOf, taskHeldBy } from './task';
import { wakeOrchestrator } from './wake';

export const threadOf = (taskId: string) => `task:${taskId}`;

export const claimTask = (db: Database, task: TaskRow, agentId: string) =>
  saveTask(db, { ...task, status: 'claimed', owner_id: agentId, cycles: 0 });

/** The task that the agent holds is pending again. Answers it. */
export function releaseTask(db: Database, agent: AgentRow): TaskRow | undefined {
  const task = taskHeldBy(db, agent);
  if (task) saveTask(db, { ...task, status: 'pending', owner_id: null });
  return task;
}

/** For a task that won't be done: a sentence on those that wait for it, with a blank before it, or nothing. */
export function strandedBy(db: Database, task: TaskRow): string {
  const ids = taskHeadsOf(db, task.swarm_id)
    .filter((other) => isOpenTask(other) && other.blocked_by.includes(task.id))
    .map(({ id }) => id);
  return ids.length > 0 ? ` It still blocks ${ids.join(', ')}: change their blockedBy, cancel them, or redo it.` : '';
}

/** `author` is null where the server gives the task up. */
export function finishTask(db: Database, task: TaskRow, author: AgentRow | null, result: Omit<Completion, 'taskId'>) {
  const { swarm_id: swarmId, id } = task;
  const { resultMd, failed } = result;
  saveTask(db, { ...task, status: failed ? 'failed' : 'done', result_md: resultMd });
  const content = { channel: threadOf(id), kind: failed ? 'progress' : 'finding', bodyMd: resultMd } as const;
  if (author) postAsAgent(db, author, content);
  else postQuietly(db, swarmId, null, content);
  addSwarmEvent(db, swarmId, failed ? 'task_failed' : 'task_done', `${id}: ${task.title}`, task.owner_id ?? undefined);
  if (failed) {
    wakeOrchestrator(db, swarmId, `Task ${id} failed. Its title: “${task.title}”.${strandedBy(db, task)}`);
  } else {
    updateSwarm(db, swarmId, { owes_task: 0 });
    wakeOrchestrator(db, swarmId, `Task ${id} is done. Its title: “${task.title}”.`, 'task_done');
  }
}
