import { z } from 'zod';
import type { WorkerGitAction } from '../../common/worker';
import { badInput, conflict } from '../core/failure';

const text = z.string();
const paths = z.array(text);

const plain = (action: 'push' | 'pull' | 'fetch' | 'abort' | 'continue') => z.unknown().transform(() => ({ action }));

/** What the page sends for the actions of its git panel, turned into what workers know. */
const PAGE_ACTIONS: Record<string, z.ZodType<WorkerGitAction>> = {
  commit: z
    .object({ message: text, mode: z.enum(['all', 'staged']).default('all') })
    .transform((body) => ({ action: 'commit', ...body })),
  push: plain('push'),
  pull: plain('pull'),
  fetch: plain('fetch'),
  abort: plain('abort'),
  continue: plain('continue'),
  checkout: z.object({ branch: text }).transform(({ branch }) => ({ action: 'checkout', branch })),
  branch: z.object({ branch: text }).transform(({ branch }) => ({ action: 'create', branch })),
  discard: z.object({ path: text.default('') }).transform(({ path }) => ({ action: 'discard', path })),
  stage: z.object({ paths }).transform((body) => ({ action: 'stage', ...body })),
  unstage: z.object({ paths }).transform((body) => ({ action: 'unstage', ...body })),
  stash: z.object({ op: z.enum(['push', 'pop']) }).transform(({ op }) => ({ action: 'stash', op })),
};

/** Reads an action of the git panel. "sync" takes over what the room's agents have integrated. */
export function readGitAction(name: string, body: unknown, integrationBranch: string | null): WorkerGitAction {
  if (name === 'sync') {
    if (!integrationBranch) throw conflict('This session has no integration branch yet.');
    return { action: 'sync', branch: integrationBranch };
  }
  const known = Object.hasOwn(PAGE_ACTIONS, name) ? PAGE_ACTIONS[name] : undefined;
  if (!known) throw badInput('Unknown git action');
  const read = known.safeParse(body ?? {});
  if (!read.success) throw badInput(`The request has no valid “${read.error.issues[0]?.path.join('.')}”.`);
  return read.data;
}
