import type { WorkerGitAction } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { agentsAtWork } from '../rooms/at-work';
import { seatFolder } from '../rooms/seat';
import type { AgentFolder } from './agent-folder';

/** What takes files away under an agent that works with them, as a question; null for all else. */
function questionOf(action: WorkerGitAction): string | null {
  switch (action.action) {
    case 'checkout':
      return 'Switch the branch all the same?';
    case 'stash':
      return action.op === 'pop' ? 'Restore the stash all the same?' : 'Stash everything all the same?';
    case 'discard':
      return action.path ? null : 'Discard everything all the same?';
    case 'abort':
      return 'Abort all the same?';
    default:
      return null;
  }
}

/** Asks first where an agent is at work in the folder, of whatever session. */
export function confirmWhileAgentsWork(
  ctx: ServerContext,
  { room, seat, machine }: AgentFolder,
  action: WorkerGitAction,
  confirmed: string[],
): void {
  const question = questionOf(action);
  if (!question) return;
  // A branch belongs to the whole repository, also where the agent works in one of its folders.
  const isWhole = action.action === 'checkout' || action.action === 'abort';
  const folder = (isWhole ? seat.repo_path : seatFolder(seat)) ?? '';
  const names = agentsAtWork(ctx, room.id, machine.id, folder).map(({ label }) => label);
  if (names.length === 0) return;
  const who = names.length === 1 ? `${names[0]} is` : `${names.slice(0, -1).join(', ')} and ${names.at(-1)} are`;
  const sentence = `${who} working in this folder. ${question}`;
  if (!confirmed.includes(sentence)) throw conflict(sentence, 'needs_confirmation');
}
