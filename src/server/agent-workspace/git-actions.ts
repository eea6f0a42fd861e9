import type { z } from 'zod';
import {
  gitActionBodies as bodies,
  confirmedQuestions,
  type GitActionName,
  type WorkspaceGit,
} from '../../common/api/agent-workspace';
import { isNewFile, newFirst } from '../../common/git-changes';
import { nameSome } from '../../common/names';
import type { GitChange, WorkerGitAction } from '../../common/worker';
import { badInput, conflict } from '../core/failure';
import { parseLimited } from '../core/limited-parse';

/** What people do in the git panel. A pull request begins with a push. */
export type GitAction = WorkerGitAction | { action: 'pr'; title: string };

type GitState = Pick<WorkspaceGit, 'branch' | 'changes' | 'mergeInProgress'>;

interface GitActionTerms {
  /** What approvals take it for; null where it neither changes a file nor leaves the machine. */
  risk: 'danger' | 'edit' | null | ((state: GitState) => Promise<'danger' | 'edit'>);
  /** What it comes down to, for whoever decides about it. */
  command: string | ((state: GitState) => string);
  /** What may need the person's word first, as in "Pull all the same?". */
  asks: {
    name: string;
    /** Where it takes files away under an agent at work. A branch belongs to the whole repository. */
    agentsIn?: 'folder' | 'repository';
    /** Whether an early worker would let git write over files that no commit has. */
    ifOutdated?: true;
  } | null;
  usesRemote?: true;
  /** How the agent's chat tells of it where somebody did it in a colleague's folder, and to which changes. */
  told?: { did: string; to: (change: GitChange) => boolean };
}

type ActionNamed<Name, Each = GitAction> = Each extends { action: infer Known }
  ? Name extends Known
    ? Each
    : never
  : never;

const pushCommand = ({ branch }: GitState) => `git push origin ${branch ?? 'HEAD'}`;
const stoppedCommand =
  (how: string) =>
  ({ mergeInProgress }: GitState) =>
    `git ${mergeInProgress ? 'merge' : 'rebase'} --${how}`;

/** What others have approved for these isn't done to those that came since. */
const filesIn = ({ changes }: GitState) => nameSome(newFirst(changes));

/** Depends on the branch. */
async function riskOfPush(state: GitState): Promise<'danger' | 'edit'> {
  const { isDangerous, readCall } = await import('../approvals/danger');
  return isDangerous(readCall({ command: pushCommand(state) }), state.branch) ? 'danger' : 'edit';
}

const TERMS: { [Name in GitAction['action']]: GitActionTerms | ((action: ActionNamed<Name>) => GitActionTerms) } = {
  show: { risk: null, command: 'git show', asks: null },
  stage: { risk: null, command: 'git add', asks: null },
  unstage: { risk: null, command: 'git restore --staged', asks: null },
  fetch: { risk: null, command: 'git fetch', asks: null, usesRemote: true },
  commit: ({ message, mode }) => ({
    risk: 'edit',
    command: `git commit -m ${JSON.stringify(message)}`,
    asks: null,
    told: { did: 'committed', to: ({ staged }) => staged || mode === 'all' },
  }),
  push: { risk: riskOfPush, command: pushCommand, asks: null, usesRemote: true },
  pr: ({ title }) => ({
    risk: riskOfPush,
    command: (state) => `${pushCommand(state)} && gh pr create --title ${JSON.stringify(title)}`,
    asks: null,
  }),
  pull: { risk: 'edit', command: 'git pull', asks: { name: 'Pull', ifOutdated: true }, usesRemote: true },
  sync: ({ branch }) => ({
    risk: 'edit',
    command: `git pull origin ${branch}`,
    asks: { name: 'Update', ifOutdated: true },
    usesRemote: true,
  }),
  create: ({ branch }) => ({ risk: 'edit', command: `git checkout -b ${branch}`, asks: null }),
  checkout: ({ branch }) => ({
    risk: 'edit',
    command: `git checkout ${branch}`,
    asks: { name: 'Switch the branch', agentsIn: 'repository', ifOutdated: true },
  }),
  stash: ({ op }) =>
    op === 'pop'
      ? {
          risk: 'edit',
          command: 'git stash pop',
          asks: { name: 'Restore the stash', agentsIn: 'folder', ifOutdated: true },
        }
      : {
          risk: 'edit',
          command: (state) => `git stash push -u # ${filesIn(state)}`,
          asks: { name: 'Stash everything', agentsIn: 'folder' },
          told: { did: 'stashed', to: () => true },
        },
  discard: ({ path }) => ({
    risk: 'danger',
    command: (state) => {
      const { changes } = state;
      if (!path) return `git reset --hard && git clean -fd # ${filesIn(state)}`;
      const remove = path.endsWith('/') ? 'rm -r' : 'rm';
      return `${isNewFile(changes, path) ? remove : 'git restore'} ${JSON.stringify(path)}`;
    },
    asks: path ? null : { name: 'Discard everything', agentsIn: 'folder' },
    told: { did: 'discarded', to: (change) => !path || change.path === path },
  }),
  abort: { risk: 'edit', command: stoppedCommand('abort'), asks: { name: 'Abort', agentsIn: 'repository' } },
  continue: { risk: 'edit', command: stoppedCommand('continue'), asks: null },
};

export function termsOf(action: GitAction): GitActionTerms {
  const terms = TERMS[action.action] as GitActionTerms | ((action: GitAction) => GitActionTerms);
  return typeof terms === 'function' ? terms(action) : terms;
}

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
