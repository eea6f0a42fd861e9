import type { FolderListing } from '../../common/worker';
import type { Machine, MachineSetupToken } from '../../common/workspaces';
import { apiJson, apiSend, query, segment } from './request';

export interface MachinesOverview {
  machines: Machine[];
  tokens: MachineSetupToken[];
  canAddTeam: boolean;
}

export interface MachineTokenRequest {
  kind: 'personal' | 'team';
  orgId: string | null;
  name?: string;
  visibility?: Machine['visibility'];
  memberIds?: string[];
  keyPolicy: Machine['keyPolicy'];
  maxUses: number;
}

export interface MachineSetupGrant {
  info: { name: string; expiresAt: number; maxUses: number };
  commands: { script: string; manual: { title: string; command: string }[]; docker: string };
}

export interface MachineRun {
  roomId: string;
  roomName: string;
  agentId: string;
  agentLabel: string;
}

export type MachinePatch = Partial<
  Pick<
    Machine,
    'name' | 'maxConcurrent' | 'allowedRoots' | 'visibility' | 'memberIds' | 'keyPolicy' | 'terminalEnabled'
  >
>;

const machinePath = (machineId: string) => `/machines/${segment(machineId)}`;

export const fetchMachinesOverview = (orgId?: string) =>
  apiJson<MachinesOverview>(`/machines${query({ orgId })}`, { fallback: 'Failed to load machines' });

export const fetchMachines = async (orgId?: string) => (await fetchMachinesOverview(orgId)).machines;

export const createMachineToken = (data: MachineTokenRequest) =>
  apiJson<MachineSetupGrant>('/machines/tokens', {
    method: 'POST',
    body: data,
    fallback: 'Failed to create a setup token',
  });

export const revokeMachineToken = (tokenId: string) =>
  apiSend(`/machines/tokens/${segment(tokenId)}`, { method: 'DELETE', fallback: 'Failed to revoke the token' });

export const updateMachine = async (machineId: string, patch: MachinePatch) =>
  (
    await apiJson<{ machine: Machine }>(machinePath(machineId), {
      method: 'PATCH',
      body: patch,
      fallback: 'Failed to update machine',
    })
  ).machine;

export const renameMachine = (machineId: string, name: string) => updateMachine(machineId, { name });

export const forgetMachine = (machineId: string) =>
  apiSend(machinePath(machineId), { method: 'DELETE', fallback: 'Failed to remove machine' });

/** What the machine works on now; a refusal reads as nothing. */
export async function fetchMachineRuns(machineId: string): Promise<MachineRun[]> {
  try {
    return (await apiJson<{ runs: MachineRun[] }>(`${machinePath(machineId)}/runs`, { failure: 'fixed' })).runs;
  } catch (error) {
    if (error instanceof TypeError) throw error;
    return [];
  }
}

export const fetchMachineDirs = async (machineId: string, path?: string) =>
  (
    await apiJson<{ listing: FolderListing }>(`${machinePath(machineId)}/dirs${query({ path })}`, {
      fallback: "Couldn't list folders",
    })
  ).listing;

export const prepareMachineRepo = async (
  machineId: string,
  data: { repoUrl: string; startingRef: string; orgId?: string },
) =>
  (
    await apiJson<{ path: string }>(`${machinePath(machineId)}/prepare-repo`, {
      method: 'POST',
      body: data,
      fallback: "Couldn't prepare the repository",
    })
  ).path;

export const pickLocalFolder = async (machineId?: string) =>
  (
    await apiJson<{ path: string | null }>('/workers/pick-folder', {
      method: 'POST',
      body: machineId ? { machineId } : {},
      failure: 'quiet',
      fallback: 'Failed to pick folder',
    })
  ).path;
