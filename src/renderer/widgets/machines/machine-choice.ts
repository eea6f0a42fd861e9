/** Which machines a workspace's agents may run on, and which one is chosen for a new agent. */

import { MACHINE_BACKENDS } from '../../../common/agent-tools';
import type { AgentBackendOption, Machine } from '../../../common/workspaces';
import { readStored, writeStored } from '../../lib/page-storage';
import { machineHasBackend } from './machines';

const LAST_MACHINE_KEY = 'nuvra:last-machine';

export const machineUsable = (machine: Machine, backend: string): boolean =>
  machine.online && machineHasBackend(machine, backend);

/** The person's own machines, then those of the team. */
export function machinesForWorkspace(machines: readonly Machine[], orgId?: string | null): Machine[] {
  return [
    ...machines.filter(({ kind }) => kind === 'personal'),
    ...machines.filter((machine) => orgId && machine.kind === 'team' && machine.orgId === orgId),
  ];
}

export function rememberMachine(machineId: string): void {
  writeStored(LAST_MACHINE_KEY, machineId);
}

export function lastMachine(): string | null {
  return readStored(LAST_MACHINE_KEY);
}

/** The preferred machine if it can do the work, else the last one chosen, else the first that can; null for none. */
export function pickDefaultMachine(
  machines: readonly Machine[],
  backend: string,
  preferred?: string | null,
): string | null {
  const usable = machines.filter((machine) => machineUsable(machine, backend)).map(({ id }) => id);
  return [preferred, lastMachine()].find((id) => id && usable.includes(id)) ?? usable[0] ?? null;
}

/** Whether it is there by somebody's choice, as free models aren't. */
const isSetUp = ({ ready, auth }: AgentBackendOption) => ready && auth !== 'free';

/**
 * The agents that a form for background work offers; null until it is known where that starts. Without one in the cloud
 * it depends on the machines, whose list may come later: whoever was faster would get a free model in the cloud.
 */
export const onceStartIsKnown = (
  options: AgentBackendOption[] | null,
  machines: readonly Machine[] | null,
): AgentBackendOption[] | null => (machines || options?.some(isSetUp) ? options : null);

/**
 * Where a form for background work starts while no agent is set up in the cloud, as in every new workspace: on a machine,
 * with a tool that it has. Null when the cloud has an agent, or no machine has one.
 */
export function machineForLackOfCloud(
  options: readonly AgentBackendOption[] | null,
  machines: readonly Machine[] | null,
): { machineId: string; agent: { backend: string; modelId: string } } | null {
  if (!options || !machines || options.some(isSetUp)) return null;
  const upToDate = machines.map((machine) => ({ ...machine, agents: machine.agents.filter(({ tooOld }) => !tooOld) }));
  for (const candidates of [upToDate, machines]) {
    const withKnownTools = candidates.filter(({ agents }) => agents.length > 0);
    for (const backend of MACHINE_BACKENDS) {
      const machineId = pickDefaultMachine(withKnownTools, backend);
      if (machineId) return { machineId, agent: { backend, modelId: 'auto' } };
    }
  }
  return null;
}
