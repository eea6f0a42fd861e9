import type { z } from 'zod';
import { gitActionBodies as bodies, confirmedQuestions, type GitActionName } from '../../common/api/agent-workspace';
import type { WorkerGitAction } from '../../common/worker';
import { badInput, conflict } from '../core/failure';
import { parseLimited } from '../core/limited-parse';

/** What the page sends for the actions of its git panel, turned into what workers know. */
const PAGE_ACTIONS: Record<Exclude<GitActionName, 'sync'>, z.ZodType<WorkerGitAction>> = {
  commit: bodies.commit.transform((body) => ({ action: 'commit', ...body })),
  push: bodies.push.transform(() => ({ action: 'push' })),
  pull: bodies.pull.transform(() => ({ action: 'pull' })),
  fetch: bodies.fetch.transform(() => ({ action: 'fetch' })),
  abort: bodies.abort.transform(() => ({ action: 'abort' })),
  continue: bodies.continue.transform(() => ({ action: 'continue' })),
  checkout: bodies.checkout.transform(({ branch }) => ({ action: 'checkout', branch })),
  branch: bodies.branch.transform(({ branch }) => ({ action: 'create', branch })),
  discard: bodies.discard.transform(({ path }) => ({ action: 'discard', path })),
  stage: bodies.stage.transform(({ paths }) => ({ action: 'stage', paths })),
  unstage: bodies.unstage.transform(({ paths }) => ({ action: 'unstage', paths })),
  stash: bodies.stash.transform(({ op }) => ({ action: 'stash', op })),
};

export function readConfirmed(body: unknown): string[] {
  const read = parseLimited(confirmedQuestions, body ?? {});
  return read.success ? read.data.confirmed : [];
}

/** Reads an action of the git panel. "sync" takes over what the room's agents have integrated. */
export function readGitAction(name: string, body: unknown, integrationBranch: string | null): WorkerGitAction {
  if (name === 'sync') {
    if (!integrationBranch) throw conflict('This session has no integration branch yet.');
    return { action: 'sync', branch: integrationBranch };
  }
  const known = Object.hasOwn(PAGE_ACTIONS, name) ? PAGE_ACTIONS[name as keyof typeof PAGE_ACTIONS] : undefined;
  if (!known) throw badInput('Unknown git action');
  const read = parseLimited(known, body ?? {});
  if (!read.success) throw badInput(`The request has no valid “${read.error.issues[0]?.path.join('.')}”.`);
  return read.data;
}
