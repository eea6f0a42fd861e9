import type { WorkspaceGit } from '../../common/api/agent-workspace';
import { mustAsk } from '../../common/approval-modes';
import { mayInRoom } from '../../common/room-rights';
import type { WorkerGitAction } from '../../common/worker';
import { askRoom, isAllowedForSession } from '../approvals/approvals';
import type { Person, ServerContext } from '../core/app';
import { conflict, forbidden } from '../core/failure';
import { roomAccess } from '../rooms/room';
import type { AgentFolder } from './agent-folder';
import { readGit } from './git';

type HeldAction = WorkerGitAction | { action: 'pr'; title: string };

/** What neither changes a file nor leaves the machine. */
const HARMLESS = new Set<HeldAction['action']>(['stage', 'unstage', 'fetch', 'show']);
/** What may be dangerous; of pushes that depends on the branch. */
const PUSHES = new Set<HeldAction['action']>(['push', 'pr']);
const RISKY = new Set<HeldAction['action']>([...PUSHES, 'discard']);

/** What goes by a rebase or a merge that is under way. */
const ENDS = new Set<HeldAction['action']>(['abort', 'continue']);

type GitState = Pick<WorkspaceGit, 'branch' | 'mergeInProgress'> | null;

/** What the action comes down to, for whoever decides about it. */
function commandOf(action: HeldAction, state: GitState): string {
  switch (action.action) {
    case 'push':
      return `git push origin ${state?.branch ?? 'HEAD'}`;
    case 'pr':
      return `${commandOf({ action: 'push' }, state)} && gh pr create --title ${JSON.stringify(action.title)}`;
    case 'commit':
      return `git commit -m ${JSON.stringify(action.message)}`;
    case 'discard':
      return action.path ? `git restore ${JSON.stringify(action.path)}` : 'git reset --hard';
    case 'checkout':
    case 'create':
      return `git checkout ${action.action === 'create' ? '-b ' : ''}${action.branch}`;
    case 'sync':
      return `git pull origin ${action.branch}`;
    case 'stash':
      return `git stash ${action.op}`;
    case 'abort':
    case 'continue':
      return `git ${state?.mergeInProgress ? 'merge' : 'rebase'} --${action.action}`;
    default:
      return `git ${action.action}`;
  }
}

function mayDecideAlone({ db }: ServerContext, person: Person, roomId: string): boolean {
  const access = roomAccess(db, person, roomId);
  return (
    access !== null && mayInRoom('decide', { ...access, controlMode: access.room.control_mode, drivesAgent: true })
  );
}

/** Holds what a person does in the git panel until the room has decided, where its approval mode asks for that. */
export async function passGitGate(
  ctx: ServerContext,
  person: Person,
  folder: AgentFolder,
  action: HeldAction,
  signal: AbortSignal,
): Promise<void> {
  const { room, seat } = folder;
  if (HARMLESS.has(action.action)) return;
  const waitsAnyway = mustAsk(room.approval_mode, 'edit');
  if (!waitsAnyway) {
    if (!mustAsk(room.approval_mode, 'danger') || !RISKY.has(action.action)) return;
    // They have decided by pressing the button.
    if (mayDecideAlone(ctx, person, room.id)) return;
  }
  const isPush = PUSHES.has(action.action);
  const state = isPush || ENDS.has(action.action) ? await readGit(ctx, folder) : null;
  const branch = state?.branch ?? null;
  const { isDangerous, readCall } = await import('../approvals/danger');
  const push = readCall({ command: commandOf({ action: 'push' }, state) });
  if (!waitsAnyway && isPush && !isDangerous(push, branch)) return;
  const toolName = `git ${action.action}`;
  if (isAllowedForSession(ctx.db, room.id, toolName)) return;
  const asker = { room_id: room.id, agent_id: seat.id, person };
  const outcome = await askRoom(ctx, asker, { toolName, detail: commandOf(action, state), path: '' }, signal);
  if (outcome === 'denied') throw forbidden('Somebody in the session denied this.');
  if (outcome !== 'approved') throw conflict('Nobody decided about this in time.');
  // A push takes whatever is checked out, and the room has approved one branch.
  if (isPush && (await readGit(ctx, folder)).branch !== branch) {
    throw conflict('The branch was switched while this waited for approval, so nothing was pushed.');
  }
}
