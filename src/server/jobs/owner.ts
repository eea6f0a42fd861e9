import type { RunPromptPayload } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { Failure } from '../core/failure';
import { perServer } from '../core/per-server';
import type { AutomationTerms } from '../runs/automation-terms';
import { type Voice, voicesOf } from '../runs/voices';
import type { JobOrigin, JobOutcome, JobRow } from './job';

export type WaitReason =
  | 'group_full'
  | 'machine_offline'
  | 'machine_full'
  | 'tool_missing'
  /** Others wait for GitHub already, from the same place. */
  | 'github_away'
  | 'interrupted'
  /** Its work is finished, and the agent still has to mend what keeps that from being pushed. */
  | 'unpushed';

/**
 * `needs_key` is a tool that isn't set up or has no credit, `capacity` a vendor that limits, is overloaded or can't be
 * reached, `lost` a run whose machine or server went away.
 */
export type FailureCause = 'needs_key' | 'capacity' | 'timeout' | 'lost' | 'other';

/** A failure of a job whose cause is known. */
export class JobFailure extends Failure {
  constructor(
    override readonly cause: FailureCause,
    sentence: string,
  ) {
    // A run that can't begin for it hands on the code, not the cause.
    super(409, sentence, cause === 'needs_key' ? cause : undefined);
  }
}

export interface JobEnd {
  kind: 'end';
  outcome: JobOutcome;
  /** The agent's last words; empty without any. */
  reply: string;
  /** Whether this job added something to its branch. */
  hasChanges: boolean;
  prUrl?: string;
  /** The pull request's text, where that is the server's own. */
  prText?: string;
  error?: string;
  cause?: FailureCause;
  /** Its work is finished, and `resumeDelivery` may still deliver it. */
  canDeliver?: boolean;
}

export type JobEvent =
  /** Once for each reason. A job that had started may wait again. */
  | { kind: 'waiting'; reason: WaitReason; text: string }
  | { kind: 'started'; isFirst: boolean }
  | { kind: 'prepared' }
  /** A line about what the agent is doing, and the item of its to-do list that this is for. */
  | { kind: 'activity'; text: string; task?: string }
  /** The start or the delivery didn't get through, and goes on later. */
  | { kind: 'delayed'; text: string }
  | { kind: 'pushed' }
  /** What people should know was not pushed along. */
  | { kind: 'left_out'; text: string }
  | JobEnd;

export interface Brief extends Pick<RunPromptPayload, 'attachments'> {
  /** The team's memory and notes on the folder are added at its end. A function is given them, and places them itself. */
  prompt: string | ((additions: string) => string);
  /** Whose words it holds. */
  voices: Voice[];
  /** What the team's memory is searched for. Without it the prompt gets none. */
  memoryQuery?: string;
  /** The most characters of it, where that is less than the workspace's setting. */
  maxMemoryChars?: number;
}

interface Delivery {
  commitMessage: string;
  /** Without it the branch is only pushed. */
  pullRequest?: {
    title: string;
    body: string;
    /** What the server last wrote there. If it still stands, work that is new or `isRevised` brings it up to date. */
    replaces: string;
    isRevised: boolean;
    /** The commit up to which people have merged the branch before. Only what came since opens another one. */
    mergedSha?: string;
  };
}

export interface FinishedRun {
  reply: string;
  /** A file of the agent's folder; null for one that isn't there or is too large. */
  readFile(path: string): Promise<{ mime: string; bytes: Buffer } | null>;
  /** The paths of the files that the agent left for people. */
  listArtifacts(): Promise<string[]>;
}

/** It is on branches of its own now, or stays where it is, which a sentence says. */
export type Leftovers = { branches: string[] } | { stays: string };

/** What a feature that has work done says about it, and hears of it. Machines, git and keys aren't its business. */
export interface JobOwner {
  /** How many jobs of the group may be under way at once. Call `wakeJobs` when that changes. */
  groupLimit(groupId: string): number;
  /** What a job is called for those who wait until it has ended. */
  nameOf(job: JobRow): string;
  /** Whether a job whose run was lost starts once more. */
  restartsLostRuns: boolean;
  /** Whether the run goes on with the place's last conversation. Without it each begins a new one. */
  continuesConversation?(job: JobRow): boolean;
  /** Whether the agent merges what others have done, which takes the whole history. */
  mergesBranches?(job: JobRow): boolean;
  /** Of an automation's job: what is kept with its run, and holds for it. */
  termsOf?(job: JobRow): AutomationTerms;
  /** Asked right before the run, which begins later with a repository while GitHub is away. Never stored. */
  brief(job: JobRow): Promise<Brief>;
  /** Asked when the run has ended well, and again whenever the delivery begins anew. Null delivers nothing. */
  delivery(job: JobRow, run: FinishedRun): Promise<Delivery | null>;
  /** Whether nothing in the job's folder is ever delivered. */
  isScratch?(job: JobRow): boolean;
  /** Notes what became of work that GitHub lacked in a folder that was given up. False where the owner is gone. */
  onLeftovers?(ownerId: string, left: Leftovers): boolean;
  /** Called within the transaction that stores what happened; the end comes exactly once. */
  onEvent(job: JobRow, event: JobEvent): void;
}

/** Filled in `register`, by features that start before `hosted`. */
export const jobOwners = perServer(() => new Map<JobOrigin, JobOwner>());

/** What the runs that are about to begin are given, by job. */
export const briefs = perServer(() => new Map<string, Brief>());

export const ownerOf = (ctx: ServerContext, { origin }: Pick<JobRow, 'origin'>): JobOwner =>
  jobOwners(ctx).get(origin)!;

const mendingPrompt = ({ refusal }: JobRow) =>
  `Your work in this folder is finished, but the server can’t push it as it is:\n\n${refusal}\n\nMend that so that nothing of others’ work is lost, and commit all that belongs to the change by yourself, with messages as this repository has them. Never skip its hooks, do nothing else, and end.`;

/** What the job's next run is told. */
export const briefFor = async (ctx: ServerContext, job: JobRow): Promise<Brief> =>
  job.worked_run_id
    ? { prompt: mendingPrompt(job), voices: voicesOf(ctx.db, job.worked_run_id) }
    : ownerOf(ctx, job).brief(job);

export const emitJobEvent = (ctx: ServerContext, job: JobRow, event: JobEvent) => ownerOf(ctx, job).onEvent(job, event);
