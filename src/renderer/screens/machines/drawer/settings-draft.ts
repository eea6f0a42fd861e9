import type { MachinePatch } from '../../../../common/api/machines';
import type { Machine } from '../../../../common/workspaces';
import { isEqual } from '../../../lib/keep-unchanged';

type MachineSettings = Required<Omit<MachinePatch, 'name' | 'editedFrom'>>;

export function settingsOf(machine: Machine): MachineSettings {
  const { maxConcurrent, allowedRoots, visibility, memberIds, keyPolicy, terminalEnabled } = machine;
  return { maxConcurrent, allowedRoots, visibility, memberIds, keyPolicy, terminalEnabled };
}

/** In another order a list is no other one. */
export const orSame = (stored: string[], list: string[]): string[] =>
  isEqual(stored.toSorted(), list.toSorted()) ? stored : list;

/** Such a machine has allowed folders, and is revoked rather than forgotten. */
export const isServerOrTeam = ({ headless, kind }: Machine) => headless || kind === 'team';

export const teamOf = ({ kind, orgId }: Machine) => (kind === 'team' ? orgId : undefined);

/** Only the fields that this kind of machine has. */
export function patchOf(machine: Machine, settings: MachineSettings): MachinePatch {
  const { maxConcurrent, allowedRoots, ...access } = settings;
  return { maxConcurrent, ...(isServerOrTeam(machine) && { allowedRoots }), ...(teamOf(machine) && access) };
}
