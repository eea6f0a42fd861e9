import type { WorkerGitAction } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { machineLink } from '../machines/link';
import { machineName } from '../machines/machine';
import type { AgentFolder } from './agent-folder';

/** What brings in files from elsewhere, as a question; null for all else. */
function questionOf(action: WorkerGitAction): string | null {
  switch (action.action) {
    case 'pull':
      return 'Pull all the same?';
    case 'sync':
      return 'Update all the same?';
    case 'checkout':
      return 'Switch the branch all the same?';
    case 'stash':
      return action.op === 'pop' ? 'Restore the stash all the same?' : null;
    default:
      return null;
  }
}

/** Asks first where an early worker would let git write over files that no commit has. */
export function confirmOnOutdated(
  ctx: ServerContext,
  { machine }: AgentFolder,
  action: WorkerGitAction,
  confirmed: string[],
): void {
  const question = questionOf(action);
  if (!question || !machineLink(ctx).isOutdated(machine.id)) return;
  const sentence = `Nuvra is out of date on ${machineName(ctx, machine.id)}, where this may overwrite files that git ignores, like “.env”. ${question}`;
  if (!confirmed.includes(sentence)) throw conflict(sentence, 'needs_confirmation');
}
