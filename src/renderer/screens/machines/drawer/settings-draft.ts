import type { MachinePatch } from '../../../../common/api/machines';
import type { Machine } from '../../../../common/workspaces';
import { isEqual } from '../../../lib/keep-unchanged';

type MachineSettings = Required<Omit<MachinePatch, 'name' | 'editedFrom'>>;

/** In another order a list is no other one. */
export const orSame = (stored: string[], list: string[]): string[] =>
  isEqual(stored.toSorted(), list.toSorted()) ? stored : list;

/** Such a machine has allowed folders, and is revoked rather than forgotten. */
export const isServerOrTeam = ({ headless, kind }: Machine) => headless || kind === 'team';

export const teamOf = ({ kind, orgId }: Machine) => (kind === 'team' ? orgId : undefined);

const isTeams = (machine: Machine) => Boolean(teamOf(machine));

/** Which machines have each setting. */
const HAS: { [Field in keyof MachineSettings]: (machine: Machine) => boolean } = {
  maxConcurrent: () => true,
  allowedRoots: isServerOrTeam,
  visibility: isTeams,
  memberIds: isTeams,
  keyPolicy: isTeams,
  terminalEnabled: isTeams,
};
const FIELDS = Object.keys(HAS) as (keyof MachineSettings)[];

export const settingsOf = (machine: Machine) =>
  Object.fromEntries(FIELDS.map((field) => [field, machine[field]])) as MachineSettings;

/** Only the fields that this kind of machine has. */
export const patchOf = (machine: Machine, settings: MachineSettings): MachinePatch =>
  Object.fromEntries(FIELDS.flatMap((field) => (HAS[field](machine) ? [[field, settings[field]]] : [])));
