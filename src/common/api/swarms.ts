/*
 * Describes the requests about swarms: Zod schemas for what they carry in a body or query, and the
 * types of their answers. The number and text schemas at the top are shared, so that creating and
 * patching a swarm start from the same bounds and each adds its own. The `z.input` types are what
 * a caller may write; the `z.output` types are what parsing leaves, with texts trimmed, numbers
 * bounded and defaults filled in.
 */
import { z } from 'zod';
import { AGENT_BACKENDS } from '../agent-tools';
import { nameText } from '../name-text';
import {
  DEFAULT_SWARM_BUDGET_USD,
  DEFAULT_SWARM_MAX_RUNNING,
  DEFAULT_SWARM_MAX_WORKERS,
  MAX_SWARM_DEADLINE_HOURS,
  MAX_SWARM_GOAL_LENGTH,
  MAX_SWARM_RUNNING,
  MAX_SWARM_TEXT_LENGTH,
  MAX_SWARM_TITLE_LENGTH,
  MAX_SWARM_WORKERS,
  MIN_SWARM_GOAL_LENGTH,
  type Swarm,
  type SwarmArtifactContent,
  type SwarmPost,
  type SwarmSnapshot,
  type SwarmTranscript,
} from '../swarms';
import { editedFrom } from './edited-from';
import { answer, type Endpoints } from './endpoint';
import { toolArgument } from './tool-argument';
import { inWorkspace } from './workspace-query';

/** A number beyond the limit counts as the limit. */
const bounded = (name: string, max: number) =>
  z.number(`${name} must be a number.`).transform((value) => Math.min(max, Math.max(1, Math.round(value))));

/**
 * Rounded first, then held between 1 and the limit, so 0.4 becomes 1. It has no default of its
 * own, since the patch uses it too and a field left out there must stay out.
 */
const maxWorkers = bounded('The most workers', MAX_SWARM_WORKERS);
const maxRunning = bounded('The most agents in parallel', MAX_SWARM_RUNNING);
/**
 * The lower bound is left to each use: 0.5 is refused for a new swarm, which needs at least 1, but
 * passes in a patch, which needs more than 0.
 */
const budgetUsd = z.number('The budget must be a number of dollars.');
const DEADLINE_FAULT = 'The deadline must be between now and a year from now.';
/**
 * 0 passes here, so a patch may carry it; a new swarm adds `positive` and refuses it.
 */
const deadlineHours = z.number(DEADLINE_FAULT).min(0, DEADLINE_FAULT).max(MAX_SWARM_DEADLINE_HOURS, DEADLINE_FAULT);
/**
 * Trimming comes before the length checks, so surrounding spaces don't count and a text of spaces
 * alone is empty.
 */
const text = z.string().trim().max(MAX_SWARM_TEXT_LENGTH, 'A message to the swarm may have 8,000 characters at most.');

const swarmInput = inWorkspace.extend({
  goal: z
    .string()
    .trim()
    .min(MIN_SWARM_GOAL_LENGTH, 'Describe the goal in at least 20 characters.')
    .max(MAX_SWARM_GOAL_LENGTH, 'A goal may have 20,000 characters at most.'),
  title: nameText.max(MAX_SWARM_TITLE_LENGTH, 'A title may have 200 characters at most.').optional(),
  repoUrl: z.string().nullish(),
  startingRef: z.string().nullish(),
  backend: z.enum(AGENT_BACKENDS).default('cursor'),
  modelId: toolArgument.default('auto'),
  /** Null is the cloud. */
  machineId: z.string().nullish(),
  budgetUsd: budgetUsd.min(1, 'The budget must be at least $1.').default(DEFAULT_SWARM_BUDGET_USD),
  deadlineHours: deadlineHours.positive('The deadline must lie in the future.').default(24),
  maxWorkers: maxWorkers.default(DEFAULT_SWARM_MAX_WORKERS),
  maxRunning: maxRunning.default(DEFAULT_SWARM_MAX_RUNNING),
  autoStart: z.boolean().default(true),
});
export type SwarmInput = z.input<typeof swarmInput>;
export type ParsedSwarmInput = z.output<typeof swarmInput>;

/** `deadlineHours` count from now; for a draft from its start. */
const swarmPatch = z
  .object({ budgetUsd: budgetUsd.positive('The budget must be more than $0.'), maxWorkers, maxRunning, deadlineHours })
  .partial()
  .extend(editedFrom);
/**
 * `editedFrom` is added after `partial`, which therefore makes only the settings optional and
 * doesn't loosen it.
 */
export type SwarmPatch = z.input<typeof swarmPatch>;

/**
 * `machineId` must be sent, if only as null, and `backend` has no default: unlike in a new swarm,
 * neither can be left out.
 */
const swarmPlace = z.object({
  /** Null is the cloud. */
  machineId: z.string().nullable(),
  /** All its agents go on with this one. */
  backend: z.enum(AGENT_BACKENDS),
  modelId: toolArgument.default('auto'),
  /** It goes on without its repository, and ends with its report. */
  dropsRepository: z.boolean().default(false),
});
export type SwarmPlace = z.input<typeof swarmPlace>;
export type ParsedSwarmPlace = z.output<typeof swarmPlace>;

/**
 * A body of spaces alone trims to nothing and is refused, whereas a decision's `note` may be
 * empty.
 */
const directive = z.object({
  body: text.min(1, 'Write something first.'),
  channel: z.enum(['plan', 'questions']).default('plan'),
});
export type SwarmDirective = z.output<typeof directive>;

const action = { body: z.object({}), answer: answer<SwarmSnapshot>() };
const decisionInput = z.object({ note: text.default(''), ...editedFrom });
/** `editedFrom` names the proposal that was on screen. */
export type SwarmDecision = z.input<typeof decisionInput>;
export type ParsedSwarmDecision = z.output<typeof decisionInput>;
const decision = { body: decisionInput, answer: answer<SwarmSnapshot>() };

/** Of GET /swarms/:id/export, which answers a zip file. */
export const swarmExportQuery = z.object({ scope: z.enum(['full', 'artifacts']).default('full') });

/**
 * `satisfies` checks the entries against `Endpoints` but keeps their own keys and types, which an
 * annotation would widen.
 */
export const swarmEndpoints = {
  // Newest first. It has an ETag, as have a snapshot and a transcript: polls can ask with `revalidate`.
  'GET /swarms': { query: inWorkspace, answer: answer<Swarm[]>() },
  'POST /swarms': { body: swarmInput, answer: answer<SwarmSnapshot>() },
  'GET /swarms/:id': { answer: answer<SwarmSnapshot>() },
  'PATCH /swarms/:id': { body: swarmPatch, answer: answer<SwarmSnapshot>() },
  'DELETE /swarms/:id': {},
  'POST /swarms/:id/start': action,
  'POST /swarms/:id/pause': action,
  'POST /swarms/:id/resume': action,
  'POST /swarms/:id/stop': action,
  'POST /swarms/:id/approve': decision,
  'POST /swarms/:id/reject': decision,
  // Whoever sends it runs the swarm from then on.
  'POST /swarms/:id/place': { body: swarmPlace, answer: answer<SwarmSnapshot>() },
  'POST /swarms/:id/directives': { body: directive, answer: answer<SwarmPost>() },
  'GET /swarms/:id/agents/:agentId/messages': { answer: answer<SwarmTranscript>() },
  'GET /swarms/:id/artifacts/:artifactId': { waits: true, answer: answer<SwarmArtifactContent>() },
} satisfies Endpoints;
