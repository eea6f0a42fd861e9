import type { WorkerGitAction } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { machineLink } from '../machines/link';
import { machineName } from '../machines/machine';
import { agentsAtWork } from '../rooms/at-work';
import { seatFolder } from '../rooms/seat';
import type { AgentFolder } from './agent-folder';
import { termsOf } from './git-actions';

/** Asks first where an action could take something away that isn't meant: from an agent at work, or by an early worker. */
export function confirmAction(
  ctx: ServerContext,
  { room, seat, machine }: AgentFolder,
  action: WorkerGitAction,
  confirmed: string[],
): void {
  const { asks } = termsOf(action);
  const ask = (why: string) => {
    const question = `${why} ${asks!.name} all the same?`;
    if (!confirmed.includes(question)) throw conflict(question, 'needs_confirmation');
  };
  if (asks?.agentsIn) {
    const place = asks.agentsIn === 'repository' ? seat.repo_path : seatFolder(seat);
    const names = agentsAtWork(ctx, room.id, machine.id, place ?? '');
    const who = names.length > 1 ? `${names.slice(0, -1).join(', ')} and ${names.at(-1)} are` : `${names[0]} is`;
    if (names.length > 0) ask(`${who} working in this folder.`);
  }
  if (!machineLink(ctx).isOutdated(machine.id)) return;
  if (action.action === 'discard') {
    throw conflict(`Update Nuvra on ${seat.label}’s machine first: its version could delete more than this.`);
  }
  if (asks?.ifOutdated) {
    ask(
      `Nuvra is out of date on ${machineName(ctx, machine.id)}, where this may overwrite files that git ignores, like “.env”.`,
    );
  }
}
