import { z } from 'zod';
import type { GithubStatus } from '../workspaces';
import { answer, type Endpoints } from './endpoint';
import { inWorkspace } from './workspace-query';

/** Where the flow goes on in the browser. */
const flowStart = answer<{ url: string }>();

/** The flows that lead through GitHub's site. A pasted token belongs to the keys. */
export const githubEndpoints = {
  'POST /workspace/github/oauth/start': {
    body: inWorkspace.extend({ returnTo: z.string().max(2000).nullish() }),
    answer: flowStart,
  },
  'POST /workspace/github/app/install': { body: inWorkspace, answer: flowStart },
  'DELETE /workspace/github/app': { query: inWorkspace, answer: answer<GithubStatus>() },
} satisfies Endpoints;
