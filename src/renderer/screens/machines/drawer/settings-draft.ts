import type { MachinePatch } from '../../../../common/api/machines';
import type { Machine } from '../../../../common/workspaces';

export type MachineSettingsDraft = Pick<
  Machine,
  'maxConcurrent' | 'allowedRoots' | 'visibility' | 'memberIds' | 'keyPolicy' | 'terminalEnabled'
>;

export function draftOf(machine: Machine): MachineSettingsDraft {
  const { maxConcurrent, allowedRoots, visibility, memberIds, keyPolicy, terminalEnabled } = machine;
  return { maxConcurrent, allowedRoots, visibility, memberIds, keyPolicy, terminalEnabled };
}

/** Such a machine has allowed folders, and is revoked rather than forgotten. */
export const isServerOrTeam = ({ headless, kind }: Machine) => headless || kind === 'team';

export const teamOf = ({ kind, orgId }: Machine) => (kind === 'team' ? orgId : undefined);

const sameList = (a: string[], b: string[]) => JSON.stringify(a.toSorted()) === JSON.stringify(b.toSorted());

export const sameDraft = (a: MachineSettingsDraft, b: MachineSettingsDraft) =>
  a.maxConcurrent === b.maxConcurrent &&
  a.visibility === b.visibility &&
  a.keyPolicy === b.keyPolicy &&
  a.terminalEnabled === b.terminalEnabled &&
  sameList(a.allowedRoots, b.allowedRoots) &&
  sameList(a.memberIds, b.memberIds);

/** Only the fields that this kind of machine has. */
export function patchOf(machine: Machine, draft: MachineSettingsDraft): MachinePatch {
  const { maxConcurrent, allowedRoots, ...access } = draft;
  return { maxConcurrent, ...(isServerOrTeam(machine) && { allowedRoots }), ...(teamOf(machine) && access) };
}
