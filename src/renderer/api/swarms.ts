import type {
  SwarmDecision,
  SwarmDirective,
  SwarmInput,
  SwarmPatch,
  SwarmPlace,
  swarmEndpoints,
} from '../../common/api/swarms';
import type { SwarmAction, SwarmExportScope } from '../../common/swarms';
import { readLargeJson } from '../lib/read-large-json';
import { saveResponse } from '../lib/save-blob';
import { client } from './client';
import { apiFetch, segment, workspaceQuery } from './request';
import { giveUpRequests } from './request-ids';

const call = client<typeof swarmEndpoints>();

export const fetchSwarms = (options?: { orgId?: string }) =>
  call('GET /swarms', { query: workspaceQuery(options?.orgId), revalidate: true, fallback: 'Failed to load swarms' });

export const fetchSwarm = (id: string) =>
  call('GET /swarms/:id', { params: { id }, revalidate: true, read: readLargeJson, fallback: 'Swarm not found' });

export const createSwarm = (body: SwarmInput) =>
  call('POST /swarms', { once: true, body, fallback: 'Failed to create swarm' });

export const updateSwarm = (id: string, body: SwarmPatch) =>
  call('PATCH /swarms/:id', { params: { id }, body, fallback: 'Failed to update swarm' });

export const deleteSwarm = (id: string) =>
  call('DELETE /swarms/:id', { params: { id }, fallback: 'Failed to delete swarm' });

/** The body goes with "approve" and "reject". */
export const swarmAction = (id: string, action: SwarmAction, body: SwarmDecision = {}) =>
  call(`POST /swarms/:id/${action}` as 'POST /swarms/:id/approve', {
    params: { id },
    body,
    fallback: `Failed to ${action} swarm`,
  });

export const moveSwarm = (id: string, body: SwarmPlace) =>
  call('POST /swarms/:id/place', { params: { id }, body, fallback: 'Failed to change where the swarm runs' });

export const postSwarmDirective = (id: string, body: string, channel: SwarmDirective['channel'] = 'plan') =>
  call('POST /swarms/:id/directives', {
    once: true,
    params: { id },
    body: { body, channel },
    fallback: 'Failed to post',
  });

/** Call it when the person has emptied the text. */
export const giveUpDirective = (id: string) => giveUpRequests(`/swarms/${segment(id)}/directives`);

export const fetchSwarmAgentMessages = (id: string, agentId: string) =>
  call('GET /swarms/:id/agents/:agentId/messages', {
    params: { id, agentId },
    revalidate: true,
    fallback: 'Failed to load transcript',
  });

export const fetchSwarmArtifact = (id: string, artifactId: string) =>
  call('GET /swarms/:id/artifacts/:artifactId', {
    waits: true,
    params: { id, artifactId },
    fallback: 'Failed to load artifact',
  });

export async function downloadSwarmExport(id: string, scope: SwarmExportScope = 'full'): Promise<void> {
  const response = await apiFetch(`/swarms/${segment(id)}/export?scope=${scope}`, {
    fallback: 'Failed to export swarm',
  });
  await saveResponse(response, scope === 'artifacts' ? 'swarm-artifacts.zip' : 'swarm-export.zip');
}
