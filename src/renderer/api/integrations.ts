import type {
  CatalogQuery,
  ConnectionPatch,
  integrationEndpoints,
  LeaseRequest,
  NewConnection,
} from '../../common/api/integrations';
import type { ConnectionScope, IntegrationPolicy } from '../../common/integrations';
import { client } from './client';

const call = client<typeof integrationEndpoints>();

export const fetchCatalog = (orgId: string, { page, pageSize, category, q, sort }: Partial<CatalogQuery>) =>
  call('GET /integrations/:orgId/catalog', {
    params: { orgId },
    query: { page, pageSize, category: category === 'all' ? undefined : category, q: q?.trim(), sort },
  });

export const fetchBundle = (orgId: string) => call('GET /integrations/:orgId/bundle', { params: { orgId } });

export const fetchComposioConnectFields = (orgId: string, provider: string) =>
  call('GET /integrations/:orgId/composio/connect-fields', {
    params: { orgId },
    query: { provider },
    fallback: 'Failed to load connect fields',
  });

export const startComposioIntegrationOAuth = (
  orgId: string,
  { label, ...body }: { provider: string; scope: ConnectionScope; label?: string; returnTo: string },
) =>
  call('POST /integrations/:orgId/composio/oauth/start', {
    params: { orgId },
    body: { ...body, label: label?.trim() || undefined },
    fallback: 'Failed to start OAuth connect',
  });

export const startCustomMcpOAuth = (orgId: string, body: { mcpUrl: string; label: string; returnTo: string }) =>
  call('POST /integrations/:orgId/custom/oauth/start', {
    params: { orgId },
    body,
    fallback: 'Failed to start custom MCP OAuth',
  });

export const fetchConnections = (orgId: string) =>
  call('GET /integrations/:orgId/connections', { params: { orgId }, fallback: 'Failed to load connections' });

export const fetchTriggerTypes = (orgId: string, id: string) =>
  call('GET /integrations/:orgId/connections/:id/trigger-types', {
    params: { orgId, id },
    fallback: 'Failed to load events',
  }).then(({ types }) => types);

export const createConnection = async (orgId: string, body: NewConnection) =>
  (await call('POST /integrations/:orgId/connections', { params: { orgId }, body, fallback: 'Failed to connect' }))
    .connection;

export const updateConnection = async (orgId: string, id: string, body: ConnectionPatch) =>
  (await call('PATCH /integrations/:orgId/connections/:id', { params: { orgId, id }, body })).connection;

export const deleteConnection = (orgId: string, id: string) =>
  call('DELETE /integrations/:orgId/connections/:id', { params: { orgId, id } });

export const testConnection = async (orgId: string, id: string) =>
  (await call('POST /integrations/:orgId/connections/:id/test', { params: { orgId, id } })).connection;

export const fetchPolicy = async (orgId: string) =>
  (await call('GET /integrations/:orgId/policy', { params: { orgId } })).policy;

export const savePolicy = async (orgId: string, body: Partial<IntegrationPolicy>) =>
  (await call('PATCH /integrations/:orgId/policy', { params: { orgId }, body })).policy;

export const fetchLeases = async (orgId: string) =>
  (await call('GET /integrations/:orgId/leases', { params: { orgId } })).leases;

export const requestLease = (orgId: string, { roomId, ...body }: LeaseRequest) =>
  call('POST /integrations/:orgId/leases', {
    once: true,
    params: { orgId },
    body: { ...body, roomId: roomId?.trim() || undefined },
    fallback: 'Failed to request access',
  }).then(({ lease }) => lease);

export const decideLease = async (orgId: string, id: string, approve: boolean) =>
  (await call('POST /integrations/:orgId/leases/:id/decide', { params: { orgId, id }, body: { approve } })).lease;

export const revokeLease = async (orgId: string, id: string) =>
  (await call('POST /integrations/:orgId/leases/:id/revoke', { params: { orgId, id } })).lease;

export const fetchIntegrationAudit = (orgId: string) => call('GET /integrations/:orgId/audit', { params: { orgId } });

export const integrationAuditExportPath = (orgId: string) => `/integrations/${encodeURIComponent(orgId)}/audit/export`;

export const fetchRoomIntegrations = (orgId: string, roomId: string) =>
  call('GET /integrations/:orgId/rooms/:roomId/integrations', { params: { orgId, roomId } });

export const setRoomTeamConnection = (orgId: string, roomId: string, id: string, enabled: boolean) =>
  call('PUT /integrations/:orgId/rooms/:roomId/team-connections/:id', {
    params: { orgId, roomId, id },
    body: { enabled },
  });

export const searchInstantApps = async (orgId: string, q: string) =>
  (await call('GET /integrations/:orgId/instant/apps', { params: { orgId }, query: { q: q.trim() } })).apps;

export const fetchInstantTools = (orgId: string, toolkit: string) =>
  call('GET /integrations/:orgId/instant/apps/:toolkit/tools', { params: { orgId, toolkit } });

export const fetchRoomInstant = (orgId: string, roomId: string) =>
  call('GET /integrations/:orgId/rooms/:roomId/instant', { params: { orgId, roomId } });

export const setRoomInstant = (orgId: string, roomId: string, toolkit: string, enabled: boolean) =>
  call('PUT /integrations/:orgId/rooms/:roomId/instant', { params: { orgId, roomId }, body: { toolkit, enabled } });
