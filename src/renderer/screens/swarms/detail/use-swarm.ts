/*
 * Loads one swarm, polls it as often as its state calls for, and bundles the operations on it into
 * controls. Most operations pass through run, which tracks them under their name, and reloads the
 * swarm after a failure. Answers that carry a snapshot are shown straight away, without waiting
 * for the next poll.
 */
import type { SwarmDecision, SwarmPlace } from '../../../../common/api/swarms';
import {
  isActiveSwarmStatus,
  isTerminalSwarmStatus,
  type SwarmAction,
  type SwarmSnapshot,
} from '../../../../common/swarms';
import { deleteSwarm, downloadSwarmExport, fetchSwarm, moveSwarm, swarmAction } from '../../../api/swarms';
import { useConfirm } from '../../../kit/use-confirm';
import { keeping, keepUnchanged } from '../../../lib/keep-unchanged';
import { useAnswersFor, useResource } from '../../../lib/resource';
import { useActions } from '../../../lib/use-action';
import { useRouter } from '../../../navigation/router';
import { useDraftName } from '../../../state/drafts';

type Operation = SwarmAction | 'settings' | 'export' | 'delete';

/**
 * Running agents are checked before the terminal status, so a stopped swarm whose agents are still
 * winding down stays at 4 s. Other swarms that haven't ended, such as paused ones, get 15 s. The
 * interval is 0 once all is over or while nothing has loaded.
 */
function pollInterval(snapshot: SwarmSnapshot | null): number {
  if (!snapshot) return 0;
  const { swarm, agents } = snapshot;
  if (isActiveSwarmStatus(swarm.status) || agents.some(({ status }) => status === 'running')) return 4000;
  return isTerminalSwarmStatus(swarm.status) ? 0 : 15_000;
}

export type SwarmControls = ReturnType<typeof useSwarm>['controls'];

/** One swarm, followed while it can change, and all that a person can do with it. */
export function useSwarm(id: string) {
  const resource = useResource(id, keeping(fetchSwarm), { every: pollInterval });
  useDraftName(`swarm:${id}`, resource.data?.swarm.title);
  const router = useRouter();
  const answersFor = useAnswersFor(id);
  const { ask } = useConfirm();
  const actions = useActions<Operation>(id);

  /** Tells whether it succeeded. */
  async function run<T>(operation: Operation, request: () => Promise<T>, onDone?: (answer: T) => void) {
    const succeeded = await actions.run(operation, undefined, request, onDone);
    // Somebody else may have acted meanwhile.
    if (!succeeded) void resource.reload();
    return succeeded;
  }
  const show = (answer: SwarmSnapshot) => resource.update((shown) => keepUnchanged(shown, answer));
  const act = (action: SwarmAction, body?: SwarmDecision) => run(action, () => swarmAction(id, action, body), show);

  // Nothing is sent unless the person confirms.
  const stop = async () => {
    const text = 'Running agents are cancelled and it cannot be resumed.';
    if (await ask({ title: 'Stop this swarm?', text, action: 'Stop swarm', danger: true })) await act('stop');
  };
  // On success it leaves for the list, since this page's swarm is gone.
  const remove = async () => {
    if (!(await ask({ title: 'Delete this swarm and everything it produced?', action: 'Delete', danger: true })))
      return;
    await run(
      'delete',
      () => deleteSwarm(id),
      () => router.push('/swarms'),
    );
  };

  const controls = {
    busy: actions.pending,
    act,
    stop,
    remove,
    show,
    // Hands the snapshot to the caller and leaves the shown one alone.
    load: () => fetchSwarm(id),
    // The caller supplies the request, which must answer with the whole snapshot because that
    // replaces what is shown.
    saveSettings: (request: () => Promise<SwarmSnapshot>) => run('settings', request, show),
    /** Fails with the refusal, which stands in the form. */
    move: (place: SwarmPlace) => answersFor(() => moveSwarm(id, place), show),
    exportAll: () => run('export', () => downloadSwarmExport(id, 'full')),
  };
  return { resource, actionError: actions.error, controls };
}
