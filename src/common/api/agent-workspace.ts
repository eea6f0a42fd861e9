import { z } from 'zod';
import type {
  FolderListing,
  WorkspaceEntry,
  WorkspaceFile,
  WorkspaceGitSnapshot,
  WorkspaceSearchMatch,
} from '../worker';
import { answer, type Endpoints } from './endpoint';
import { inWorkspace } from './workspace-query';

/** The git state of an agent's folder as the page shows it: without a branch there is none, not "HEAD". */
export interface WorkspaceGit extends WorkspaceGitSnapshot {
  /** The pull request that was opened for the branch. */
  prUrl?: string;
}

export interface SandboxAuthStatus {
  mode: 'subscription' | 'api_key';
  loggedIn: boolean;
  loginCommand: string;
  resumeCommand?: string;
  method?: string;
}

const text = z.string();
const path = z.object({ path: text.default('') });
const paths = z.object({ paths: z.array(text) });
const branch = z.object({ branch: text });
const nothing = z.unknown();

/** The body of each action of the git panel. They share one route, so the server reads it once it knows the action. */
export const gitActionBodies = {
  commit: z.object({ message: text, mode: z.enum(['all', 'staged']).default('all') }),
  push: nothing,
  pull: nothing,
  fetch: nothing,
  sync: nothing,
  abort: nothing,
  continue: nothing,
  checkout: branch,
  branch,
  discard: path,
  stage: paths,
  unstage: paths,
  stash: z.object({ op: z.enum(['push', 'pop']) }),
};
/** The questions that the person has agreed to, which any action may bring along. */
export const confirmedQuestions = z.object({ confirmed: z.array(text).max(10).default([]) });
export type GitActionName = keyof typeof gitActionBodies;
export type GitActionBody<Name extends GitActionName> = z.input<(typeof gitActionBodies)[Name]> &
  z.input<typeof confirmedQuestions>;

const pullRequestText = z.object({
  title: z.string().trim().min(1, 'Give the pull request a title.').max(256),
  body: z.string().default(''),
});
const pickRequest = z.object({ machineId: z.string().nullish() });
const prepareRequest = inWorkspace.extend({
  repoUrl: z.string().trim().min(1, 'Choose a repository.').max(500),
  startingRef: z.string().default(''),
});

/** An action answers the state after it. */
const git = answer<WorkspaceGit>();

export const agentWorkspaceEndpoints = {
  'GET /rooms/:roomId/agents/:agentId/workspace/files': {
    waits: true,
    query: path,
    answer: answer<{ entries: WorkspaceEntry[] }>(),
  },
  'GET /rooms/:roomId/agents/:agentId/workspace/file': { waits: true, query: path, answer: answer<WorkspaceFile>() },
  'GET /rooms/:roomId/agents/:agentId/workspace/search': {
    waits: true,
    query: z.object({ q: text.default('') }),
    answer: answer<{ matches: WorkspaceSearchMatch[] }>(),
  },

  // Always read anew. With `fresh` GitHub is asked too, whether the branch's pull request has ended.
  'GET /rooms/:roomId/agents/:agentId/workspace/git': {
    waits: true,
    query: z.object({ fresh: text.optional() }),
    answer: git,
  },
  'GET /rooms/:roomId/agents/:agentId/workspace/git/show': {
    waits: true,
    query: z.object({ sha: text }),
    answer: answer<{ diff: string; truncated: boolean }>(),
  },
  'POST /rooms/:roomId/agents/:agentId/workspace/git/pr': { body: pullRequestText, answer: git },
  'POST /rooms/:roomId/agents/:agentId/workspace/git/:action': { body: z.unknown(), answer: git },

  'GET /rooms/:roomId/agents/:agentId/sandbox/auth': { waits: true, answer: answer<SandboxAuthStatus>() },
  'POST /rooms/:roomId/agents/:agentId/sandbox/terminal-sync': { answer: answer<{ imported: number }>() },

  'GET /machines/:id/dirs': { waits: true, query: path, answer: answer<{ listing: FolderListing }>() },
  'POST /machines/:id/prepare-repo': { body: prepareRequest, answer: answer<{ path: string }>() },
  // Without a machine the person's own computer is meant.
  'POST /workers/pick-folder': { body: pickRequest, answer: answer<{ path: string | null }>() },
} satisfies Endpoints;
