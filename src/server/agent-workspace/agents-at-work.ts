import type { WorkerGitAction } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { agentsAtWork } from '../rooms/at-work';
import { seatFolder } from '../rooms/seat';
import type { AgentFolder } from './agent-folder';
import { termsOf } from './git-actions';

/** Asks first where an agent is at work in the folder, of whatever session. */
export function confirmWhileAgentsWork(
  ctx: ServerContext,
  { room, seat, machine }: AgentFolder,
  action: WorkerGitAction,
  confirmed: string[],
): void {
  const { asks } = termsOf(action);
  if (!asks?.agentsIn) return;
  const folder = (asks.agentsIn === 'repository' ? seat.repo_path : seatFolder(seat)) ?? '';
  const names = agentsAtWork(ctx, room.id, machine.id, folder).map(({ label }) => label);
  if (names.length === 0) return;
  const who = names.length === 1 ? `${names[0]} is` : `${names.slice(0, -1).join(', ')} and ${names.at(-1)} are`;
  const sentence = `${who} working in this folder. ${asks.name} all the same?`;
  if (!confirmed.includes(sentence)) throw conflict(sentence, 'needs_confirmation');
}
