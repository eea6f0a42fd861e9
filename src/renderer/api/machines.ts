import type { agentWorkspaceEndpoints } from '../../common/api/agent-workspace';
import type {
  MachinePatch,
  MachineTokenRequest,
  machineEndpoints,
  machineRunEndpoints,
} from '../../common/api/machines';
import { client, quiet } from './client';

const call = client<typeof machineEndpoints & typeof machineRunEndpoints & typeof agentWorkspaceEndpoints>();

export const fetchMachinesOverview = (orgId?: string) =>
  call('GET /machines', { query: { orgId }, fallback: 'Failed to load machines' });

export const fetchMachines = async (orgId?: string) => (await fetchMachinesOverview(orgId)).machines;

export const findMachineTools = () => call('POST /machines/find-tools', { failure: 'quiet' });

export const createMachineToken = (body: MachineTokenRequest) =>
  call('POST /machines/tokens', { body, fallback: 'Failed to create a setup token' });

export const revokeMachineToken = (id: string) =>
  call('DELETE /machines/tokens/:id', { params: { id }, fallback: 'Failed to revoke the token' });

export const updateMachine = async (id: string, body: MachinePatch) =>
  (await call('PATCH /machines/:id', { params: { id }, body, fallback: 'Failed to update machine' })).machine;

export const renameMachine = (machineId: string, name: string) => updateMachine(machineId, { name });

export const forgetMachine = (id: string) =>
  call('DELETE /machines/:id', { params: { id }, fallback: 'Failed to remove machine' });

export const fetchMachineRuns = async (id: string) =>
  (await call('GET /machines/:id/runs', { params: { id }, fallback: 'Failed to load what is running' })).runs;

export const fetchMachineDirs = (id: string, path?: string) =>
  call('GET /machines/:id/dirs', {
    waits: true,
    params: { id },
    query: { path },
    fallback: "Couldn't list folders",
  }).then(({ listing }) => listing);

export const prepareMachineRepo = async (id: string, body: { repoUrl: string; startingRef: string; orgId?: string }) =>
  (await call('POST /machines/:id/prepare-repo', { params: { id }, body, fallback: "Couldn't prepare the repository" }))
    .path;

export const pickLocalFolder = (machineId?: string) =>
  call('POST /workers/pick-folder', { body: machineId ? { machineId } : {}, ...quiet('Failed to pick folder') }).then(
    ({ path }) => path,
  );
