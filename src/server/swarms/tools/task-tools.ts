/*
 * Builds the tools that list, claim, finish, create and change a swarm's tasks. The orchestrator
 * writes tasks as pending rows with the ids that they wait for; a worker takes one that is ready
 * and of its role, and later completes it or gives it up. What is allowed is judged from rows read
 * during the call, and the refusals come before the first write. Obstacles that don't forbid a
 * change, such as a missing worker or a failed blocker, are told in the answer instead, so that
 * the orchestrator can act on them.
 */
import { z } from 'zod';
import { SWARM_TASK_STATUSES } from '../../../common/swarms';
import { badInput, conflict, notFound } from '../../core/failure';
import { workersOf } from '../agent';
import { delivers } from '../branches';
import { type Completion, updateCycle } from '../cycle';
import { quoted, taskLines } from '../describe';
import { addSwarmEvent } from '../event';
import { readyTasks, roleFor } from '../schedule';
import { saveTask, type TaskRow, taskById, taskHeadsOf, taskHeldBy, tasksOf } from '../task';
import { claimTask, finishTask, strandedBy } from '../task-steps';
import { type Caller, line, readingTool, recordId, swarmTool, text, WORKER_ROLES } from './tool';

/**
 * Counts all the swarm's tasks, also those that are done, failed or cancelled.
 */
const MAX_TASKS = 300;

const taskId = recordId('A task’s id, such as t3.');
/**
 * Shared by create_task and update_task, which makes each field optional. The default priority of
 * 3 is therefore set in create_task and not here: as part of the schema it could also reset the
 * priority in an update that doesn't mention it.
 */
const taskFields = {
  title: line('What is to be found or built, in one line.'),
  spec: text(
    'All that its worker will know of it: the aim, the sources to use, the form of the result, and what to leave out.',
  ),
  kind: line(
    'A word for the sort of work, such as research, critique, ranking, report, verification, build or integration.',
    40,
  ),
  priority: z.number().int().min(1).max(5).optional().describe('1 is given out first, 5 last. 3 if left out.'),
  roleHint: z
    .enum(WORKER_ROLES)
    .optional()
    .describe('Only this role takes it. If left out: researcher, in the build engineer.'),
  blockedBy: z
    .array(taskId)
    .max(50)
    .optional()
    .describe('Tasks that must be done first; their results are put into its worker’s prompt.'),
};

function knownTask({ db, swarm }: Caller, id: string): TaskRow {
  const task = taskById(db, swarm.id, id);
  if (!task) throw notFound(`There is no task “${id}” in this swarm. task_list gives the ids.`);
  return task;
}

/**
 * Answers the wanted blockers without repeats, after making sure that each exists and that none of
 * them waits for `id`, directly or through others. A circle would leave its tasks blocked for
 * good, as each would need another to be done first.
 */
function checkedBlockers(caller: Caller, id: string, wanted: string[]): string[] {
  const blockers = new Map(taskHeadsOf(caller.db, caller.swarm.id).map((task) => [task.id, task.blocked_by]));
  for (const blocker of wanted) {
    knownTask(caller, blocker);
    // A set also visits what is added on the way.
    const reached = new Set([blocker]);
    // Follows the stored blockers from one task to the next. Say t1 waits for t2 and t2 is now to
    // wait for t1: the walk starts at t1, adds t2, and the check below finds the id. It ends even
    // in a tangled graph, since a set takes each id once. The assertion holds as long as stored
    // blockers name tasks of this swarm, which this function checks before they are saved.
    for (const each of reached) for (const next of blockers.get(each)!) reached.add(next);
    if (reached.has(id))
      throw badInput(
        `That makes a circle: ${id} would wait for itself through ${blocker}. Leave ${blocker} out of blockedBy.`,
      );
  }
  return [...new Set(wanted)];
}

/** What would keep a pending task from ever starting, with a blank before each sentence. */
function obstaclesOf({ db, swarm }: Caller, task: Omit<TaskRow, 'updated_at'>): string {
  if (task.status !== 'pending') return '';
  const role = roleFor(task, swarm.phase);
  // Only a worker in the state ready counts; one of the right role in another state doesn't.
  const isStaffed = workersOf(db, swarm.id).some((worker) => worker.role === role && worker.state === 'ready');
  const remedy =
    delivers({ role }) && swarm.phase !== 'build'
      ? 'there is none before the build is approved, so cancel it for now'
      : 'spawn one with spawn_worker';
  // A failed or cancelled blocker won't become done by itself, so a task behind it waits until the
  // orchestrator steps in. Blockers that are pending or claimed aren't mentioned, as they may
  // still finish.
  const dead = taskHeadsOf(db, swarm.id).filter(
    ({ id, status }) => task.blocked_by.includes(id) && (status === 'failed' || status === 'cancelled'),
  );
  return [
    isStaffed ? '' : ` No worker can take it, since it is for the role ${role}: ${remedy}.`,
    ...dead.map(({ id, status }) => ` It can’t start while it waits for ${id}, which is ${status}.`),
  ].join('');
}

export const taskTools = [
  readingTool({
    name: 'task_list',
    description: 'The tasks, one line each; with taskId one task with its spec and result.',
    input: { status: z.enum(SWARM_TASK_STATUSES).optional(), taskId: taskId.optional() },
    call(caller, input) {
      const { db, swarm } = caller;
      const lineOf = taskLines(db, swarm);
      if (input.taskId) {
        const task = knownTask(caller, input.taskId);
        return `${lineOf(task)}\n\nSpec:\n${quoted(task.spec)}${task.result_md ? `\n\nResult:\n${quoted(task.result_md)}` : ''}`;
      }
      const tasks = tasksOf(db, swarm.id).filter(({ status }) => !input.status || status === input.status);
      return tasks.map(lineOf).join('\n') || 'There are no such tasks.';
    },
  }),
  swarmTool({
    name: 'task_claim',
    roles: WORKER_ROLES,
    description: 'Takes a ready task of your role when you hold none. Rarely needed: tasks are given to you.',
    input: { taskId },
    effect: 'sets',
    call(caller, input) {
      const { db, swarm, agent, cycle } = caller;
      const task = knownTask(caller, input.taskId);
      const held = taskHeldBy(db, agent);
      // A worker holds one task at a time. taskHeldBy answers a single row, so a second claim
      // would leave one of the two out of its sight.
      if (held) throw conflict(`You hold ${held.id} already. Finish that one and end; you are woken for the next.`);
      // Readiness is judged over all the swarm's tasks, since it depends on others. A task that is
      // pending and still not ready is reported as blocked; for the rest the status itself is the
      // reason.
      if (!readyTasks(taskHeadsOf(db, swarm.id)).some(({ id }) => id === task.id)) {
        throw conflict(
          `${task.id} isn’t ready: it is ${task.status === 'pending' ? 'blocked' : task.status}. End; you are woken when a task is ready for you.`,
        );
      }
      const role = roleFor(task, swarm.phase);
      if (role !== agent.role) throw conflict(`${task.id} is for the role ${role}. Leave it to such a worker.`);
      claimTask(db, task, agent.id);
      // The cycle has to name the claimed task too. isAtTaskOf compares the two, and with only the
      // task's row changed it would say that the agent is no longer at the task of its cycle.
      updateCycle(db, cycle.id, { task_id: task.id });
      return `${task.id} is yours. Read its spec with task_list.`;
    },
  }),
  swarmTool({
    name: 'task_complete',
    roles: WORKER_ROLES,
    description:
      'Finishes your task with its result, or with failed: true gives it up. The result is posted in the task’s thread and handed to the tasks that wait for it.',
    input: {
      taskId,
      resultMd: text('What was found or built, how sure that is and how it was checked, and what is still open.'),
      failed: z.boolean().optional().describe('It can’t be done; the result says why and what was tried.'),
    },
    effect: 'sets',
    call(caller, { taskId, resultMd, failed = false }) {
      const { db, agent, cycle } = caller;
      const task = knownTask(caller, taskId);
      const held = taskHeldBy(db, agent);
      // Holding nothing gives undefined, which equals no id, so it is refused as well. The answer
      // then tells a worker with another task which one is its own.
      if (held?.id !== task.id) {
        const instead = held
          ? `Yours is ${held.id}.`
          : 'You hold none: post what else you have found, write your notes and end.';
        throw conflict(`You don’t hold ${task.id}, which is ${task.status}. ${instead}`);
      }
      // For such an agent the result is only laid down on the cycle's row. The task stays claimed
      // and nobody is told yet, because the work counts only once its branch is pushed. Calling
      // again in the same cycle replaces the stored result.
      if (delivers(agent)) {
        updateCycle(db, cycle.id, {
          completion: JSON.stringify({ taskId: task.id, resultMd, failed } satisfies Completion),
        });
        return `The result of ${task.id} takes effect once this cycle has ended well and your branch is pushed. Write your notes and end.`;
      }
      // For the other roles the task is closed at once: the result is saved and posted, and the
      // orchestrator is woken.
      finishTask(db, task, agent, { resultMd, failed });
      return `${task.id} is ${failed ? 'given up' : 'done'}. Write your notes and end.`;
    },
  }),
  swarmTool({
    name: 'create_task',
    roles: ['orchestrator'],
    description: 'Adds a task. A free worker of its role is woken for it as soon as it is ready.',
    input: taskFields,
    effect: 'adds',
    call(caller, { priority = 3, roleHint, blockedBy = [], ...texts }) {
      const { db, swarm, agent } = caller;
      const count = taskHeadsOf(db, swarm.id).length;
      if (count >= MAX_TASKS)
        throw conflict(`A swarm has ${MAX_TASKS} tasks at most. Use an old one again with update_task.`);
      // With 12 tasks stored the next is t13. This needs rows that are never deleted, which is why
      // cancelling only changes the status: with t5 gone from 12 tasks, the count would give t12
      // again and saveTask would replace that task.
      const id = `t${count + 1}`;
      const task = {
        ...texts,
        swarm_id: swarm.id,
        id,
        status: 'pending' as const,
        priority,
        role_hint: roleHint ?? null,
        blocked_by: checkedBlockers(caller, id, blockedBy),
        owner_id: null,
        cycles: 0,
        result_md: null,
      };
      saveTask(db, task);
      addSwarmEvent(db, swarm.id, 'task_created', `${id}: ${task.title}`, agent.id);
      return `Created ${id}: ${task.title}.${obstaclesOf(caller, task)}`;
    },
  }),
  swarmTool({
    name: 'update_task',
    roles: ['orchestrator'],
    description:
      'Changes a task, cancels it, or makes it pending again. A worker that holds it loses it with either status.',
    input: { taskId, ...z.object(taskFields).partial().shape, status: z.enum(['pending', 'cancelled']).optional() },
    effect: 'sets',
    call(caller, { taskId, roleHint, blockedBy, ...changes }) {
      const { db, swarm, agent } = caller;
      const old = knownTask(caller, taskId);
      const { status } = changes;
      // roleHint and blockedBy are taken out of `changes`, since their columns have other names,
      // and so are tested apart. An empty blockedBy is still a value and counts as a change: it
      // removes all blockers.
      if (!roleHint && !blockedBy && Object.keys(changes).length === 0)
        throw badInput('Name at least one field to change.');
      // Only a done task can't be cancelled; a failed one can.
      if (status === 'cancelled' && old.status === 'done')
        throw conflict(`${old.id} is done already. Leave it, or make it pending to have it done again.`);
      // Later entries win over earlier ones. With either status the owner is cleared, and without
      // a status a claimed task stays with its worker. The old result and the count of cycles are
      // kept when a task is reopened; claimTask sets the count back to 0. A missing roleHint keeps
      // the old role, so a role can be changed here but not removed.
      const task = {
        ...old,
        ...changes,
        ...(status && { owner_id: null }),
        role_hint: roleHint ?? old.role_hint,
        blocked_by: blockedBy ? checkedBlockers(caller, old.id, blockedBy) : old.blocked_by,
      };
      saveTask(db, task);
      // The name is used only if the status has changed. That takes a given status, so whatever
      // isn't pending is cancelled at that point.
      const event = status === 'pending' ? 'task_reopened' : 'task_cancelled';
      if (task.status !== old.status) addSwarmEvent(db, swarm.id, event, `${task.id}: ${task.title}`, agent.id);
      // A cancelled task is followed by those that still wait for it. Otherwise the answer names
      // what keeps this one from starting, which is nothing unless it is pending.
      return `${task.id} is changed, and ${task.status}.${status === 'cancelled' ? strandedBy(db, task) : obstaclesOf(caller, task)}`;
    },
  }),
];
