import type { WorkspaceGit } from '../../common/api/agent-workspace';
import { mustAsk } from '../../common/approval-modes';
import { mayInRoom } from '../../common/room-rights';
import { isAllowedForSession } from '../approvals/allowed-tools';
import { askRoom } from '../approvals/approvals';
import type { Person, ServerContext } from '../core/app';
import { conflict, forbidden } from '../core/failure';
import { roomAccess, roomById } from '../rooms/room';
import type { AgentFolder } from './agent-folder';
import { readGit } from './git';
import { type GitAction, termsOf } from './git-actions';

function mayDecideAlone({ db }: ServerContext, person: Person, roomId: string): boolean {
  const access = roomAccess(db, person, roomId);
  return (
    access !== null && mayInRoom('decide', { ...access, controlMode: access.room.control_mode, drivesAgent: true })
  );
}

/**
 * Holds what a person does in the git panel until the room has decided, where its approval mode asks for that. Says
 * whether it did, and so whether a card in the agent's chat tells of it.
 */
export async function passGitGate(
  ctx: ServerContext,
  person: Person,
  folder: AgentFolder,
  action: GitAction,
  signal: AbortSignal,
): Promise<boolean> {
  const { room, seat } = folder;
  const { risk, command } = termsOf(action);
  if (!risk) return false;
  const toolName = `git ${action.action}`;
  const mustWait = async () => {
    const mode = roomById(ctx.db, room.id)!.approval_mode;
    if (isAllowedForSession(ctx.db, room.id, toolName)) return false;
    if (mustAsk(mode, 'edit')) return true;
    if (!mustAsk(mode, 'danger') || risk === 'edit') return false;
    // They have decided by pressing the button.
    if (mayDecideAlone(ctx, person, room.id)) return false;
    return typeof risk !== 'function' || (await risk(await readGit(ctx, folder))) !== 'edit';
  };
  if (!(await mustWait())) return false;
  const detailIn = (state: WorkspaceGit) => (typeof command === 'string' ? command : command(state));
  const detail = detailIn(await readGit(ctx, folder));
  const asker = { room_id: room.id, agent_id: seat.id, person };
  const outcome = await askRoom(ctx, asker, { toolName, detail, path: '' }, signal, { mustWait });
  if (outcome === 'denied') throw forbidden('Somebody in the session denied this.');
  if (outcome !== 'approved') throw conflict('Nobody decided about this in time.');
  // A push takes whatever is checked out, and the room has approved one branch.
  const now = detailIn(await readGit(ctx, folder));
  if (now !== detail) throw conflict(`“${detail}” was approved, and would be “${now}” by now. So nothing was done.`);
  return true;
}
