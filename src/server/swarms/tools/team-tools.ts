/*
 * Defines the tools by which a swarm's agents see who is in it and by which its orchestrator adds
 * and removes workers. Listing and spawning share one look-up, which is awaited beforehand and
 * hands the names of the backends to `call` as its last argument. `call` itself is synchronous, so
 * its checks and its writes see the same state. A refusal is thrown before anything is written,
 * and its text tells the agent what to do instead.
 */
import { z } from 'zod';
import { AGENT_BACKENDS } from '../../../common/agent-tools';
import { conflict, notFound } from '../../core/failure';
import { agentsOf, insertAgent, workersOf } from '../agent';
import { backendsOf } from '../backends';
import { delivers } from '../branches';
import { swarmClock } from '../clock';
import { limitsText, teamLines } from '../describe';
import { addSwarmEvent } from '../event';
import { retireWorker } from '../retire';
import { type Caller, readingTool, swarmTool, text, WORKER_ROLES } from './tool';

const LABEL_FAULT = 'A label has up to 40 lower-case letters, digits and hyphens, such as cache-scout, and no @.';
/**
 * Both rules carry the same message, so the agent reads the whole rule whichever one it broke.
 * `cache-scout` passes; `-scout`, `cache--scout` and an empty label fail the pattern.
 */
const label = z
  .string()
  .max(40, LABEL_FAULT)
  .regex(/^[a-z0-9]+(-[a-z0-9]+)*$/, LABEL_FAULT);

const lookUp = ({ ctx, swarm }: Caller) => backendsOf(ctx, swarm);

export const teamTools = [
  readingTool({
    name: 'team_list',
    description: 'The agents with role, status and task, the backends that are set up, and the limits left.',
    input: {},
    lookUp,
    call: ({ ctx, db, swarm }, _, backends) =>
      [
        teamLines(db, swarm).join('\n'),
        `Backends that are set up: ${backends.join(', ')}`,
        limitsText(db, swarm, swarmClock(ctx).now()),
      ].join('\n\n'),
  }),
  swarmTool({
    name: 'spawn_worker',
    roles: ['orchestrator'],
    description:
      'Adds a worker. It costs nothing until a task of its role is ready or it is mentioned. Engineers and the one integrator exist only in the build.',
    input: {
      role: z.enum(WORKER_ROLES),
      label: label.describe('Its handle; one that was never used in this swarm.'),
      brief: text(
        'What holds for all of its tasks: its angle, and what to keep to. It knows its role and the goal already.',
      ),
      backend: z.enum(AGENT_BACKENDS).optional().describe('One that team_list names. The swarm’s own if left out.'),
      modelId: z
        .string()
        .max(200)
        .regex(/^\w\S*$/)
        .optional()
        .describe('Only if a person has named a model; else leave it out.'),
    },
    effect: 'sets',
    lookUp,
    call({ db, swarm, agent }, { role, label, brief, backend = swarm.backend, modelId }, backends) {
      const workers = workersOf(db, swarm.id);
      // Comes before the check for room, so that a full swarm still hears that the label is taken,
      // and not only that it must retire someone.
      if (agentsOf(db, swarm.id).some((other) => other.label === label)) {
        throw conflict(`There is or was a @${label} already. For another worker choose another label.`);
      }
      if (delivers({ role }) && swarm.phase !== 'build') {
        const way = swarm.repo_url
          ? 'Finish the research, then call request_phase_change.'
          : 'This swarm has no repository: it ends with its report.';
        throw conflict(`There is no ${role} before a person has approved the build. ${way}`);
      }
      // False for any other role and undefined while there is no integrator; only an existing one
      // leads to the refusal.
      const integrator = role === 'integrator' && workers.find((worker) => worker.role === role);
      if (integrator) throw conflict(`@${integrator.label} is the integrator. Give it the task, or retire it first.`);
      if (workers.length >= swarm.max_workers) {
        throw conflict(
          `The swarm may have ${swarm.max_workers} workers. Make room with retire_worker, now or when one has finished.`,
        );
      }
      // Also covers a backend that was left out, since the swarm's own was filled in as the
      // default by then.
      if (!backends.includes(backend))
        throw conflict(`${backend} isn’t set up where this swarm runs. Use one of: ${backends.join(', ')}.`);
      // The swarm's model goes only with the swarm's backend. A worker on another backend, with no
      // model named, gets `auto` instead of a model chosen for a different one.
      const model_id = modelId ?? (backend === swarm.backend ? swarm.model_id : 'auto');
      const { id } = insertAgent(db, {
        swarm_id: swarm.id,
        role,
        label,
        brief,
        backend,
        model_id,
        spawned_by: agent.id,
      });
      addSwarmEvent(db, swarm.id, 'agent_spawned', `@${label} joined as ${role}`, id);
      return `@${label} has joined as ${role}, and is woken when a task for that role is ready.`;
    },
  }),
  swarmTool({
    name: 'retire_worker',
    roles: ['orchestrator'],
    description: 'Removes a worker for good, to make room. Its cycle is aborted and its task is pending again.',
    input: { label },
    effect: 'sets',
    call({ ctx, db, swarm }, { label }) {
      // The search is among workers only, so the label `orchestrator` is answered as not found and
      // the orchestrator can't retire itself.
      const worker = workersOf(db, swarm.id).find((each) => each.label === label);
      if (!worker) throw notFound(`There is no worker @${label} to retire. team_list gives the labels.`);
      const task = retireWorker(ctx, worker);
      return `@${label} is retired.${task ? ` Its task ${task.id} is pending again.` : ''}`;
    },
  }),
];
