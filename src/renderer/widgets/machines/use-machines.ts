import { useEffect, useMemo } from 'react';
import { isPersonalWorkspace, type Machine } from '../../../common/workspaces';
import { fetchMachines, findMachineTools } from '../../api/machines';
import { useOnView, usePoll } from '../../lib/on-view';
import { createLoadFor, failureText } from '../../lib/resource';
import { createStore, type Store, useStore } from '../../lib/store';
import { useAuth } from '../../state/auth';
import { machinesForWorkspace } from './machine-choice';

/**
 * The window's machine lists: one for each scope, shared by all views that show it, so that they never disagree and the
 * server is asked once for all of them.
 */
interface MachineList {
  /** The last good answer; null until there is one. */
  machines: Machine[] | null;
  /** The sentence of the last load when it failed, else "". */
  error: string;
}

interface Scope {
  list: Store<MachineList>;
  /** Not by the clock, which may be set back. */
  askedAt: number;
  loadFor: ReturnType<typeof createLoadFor>;
}

const scopes = new Map<string, Scope>();

function scopeOf(key: string): Scope {
  let scope = scopes.get(key);
  if (!scope) {
    scope = {
      list: createStore<MachineList>({ machines: null, error: '' }),
      askedAt: -Infinity,
      loadFor: createLoadFor(),
    };
    scopes.set(key, scope);
  }
  return scope;
}

async function refresh(key: string, orgId: string | undefined, every: number): Promise<void> {
  const scope = scopeOf(key);
  // Another view has asked within this interval. The margin is for the caller's own timer.
  if (performance.now() - scope.askedAt < every * 0.9) return;
  scope.askedAt = performance.now();
  try {
    await scope.loadFor(
      key,
      () => fetchMachines(orgId),
      (machines) => scope.list.set({ machines, error: '' }),
    );
  } catch (error) {
    scope.list.set({ ...scope.list.get(), error: failureText(error, 'Failed to load machines') });
  }
}

/** Applies a rename or a removal to every list at once. Answers that were asked for before it would undo it. */
export function changeMachineLists(change: (machines: Machine[]) => Machine[]): void {
  for (const [key, { list, loadFor }] of scopes) {
    const { machines, error } = list.get();
    if (!machines) continue;
    loadFor.dropPending(key);
    list.set({ machines: change(machines), error });
  }
}

/** The change that puts a machine in the place of its older record. */
export const replacing = (machine: Machine) => (machines: Machine[]) =>
  machines.map((listed) => (listed.id === machine.id ? machine : listed));

function useMachineList(orgId: string | undefined, every: number): MachineList {
  // Nobody sees the machines of who was signed in before.
  const key = `${useAuth().user?.id ?? ''} ${orgId ?? ''}`;
  // It looks more often than it asks, so that it takes over in time from a view that has gone.
  usePoll(() => refresh(key, orgId, every), every / 5, key);
  return useStore(scopeOf(key).list, (list) => list);
}

/**
 * All machines that the signed-in person may use. The list is null until the first answer, empty when that one failed;
 * later failures keep it.
 */
export function useMachines(pollMs = 5000): MachineList {
  const { machines, error } = useMachineList(undefined, pollMs);
  return useMemo(() => ({ machines: machines ?? (error ? [] : null), error }), [machines, error]);
}

/** Has machines look for the tools that they lack, whenever somebody comes back to the view: maybe from installing one. */
export function useFreshTools(): void {
  const onView = useOnView();
  useEffect(() => {
    // The list stands as it is where this fails.
    if (onView) findMachineTools().catch(() => {});
  }, [onView]);
}

/** The machines on which a workspace's background work can run; null while it isn't known. */
export function useRunMachines(orgId: string | null | undefined, pollMs = 10_000): Machine[] | null {
  const team = isPersonalWorkspace(orgId) ? undefined : (orgId ?? undefined);
  const { machines } = useMachineList(team, pollMs);
  // Without a workspace the server lists the machines of all teams.
  return useMemo(() => (machines && !team ? machinesForWorkspace(machines) : machines), [machines, team]);
}
