import type { WorkerGitAction } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { machineLink } from '../machines/link';
import { machineName } from '../machines/machine';
import type { AgentFolder } from './agent-folder';
import { termsOf } from './git-actions';

/** Asks first where an early worker would let git write over files that no commit has. */
export function confirmOnOutdated(
  ctx: ServerContext,
  { machine }: AgentFolder,
  action: WorkerGitAction,
  confirmed: string[],
): void {
  const { asks } = termsOf(action);
  if (!asks?.ifOutdated || !machineLink(ctx).isOutdated(machine.id)) return;
  const sentence = `Nuvra is out of date on ${machineName(ctx, machine.id)}, where this may overwrite files that git ignores, like “.env”. ${asks.name} all the same?`;
  if (!confirmed.includes(sentence)) throw conflict(sentence, 'needs_confirmation');
}
