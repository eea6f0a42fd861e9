import type { integrationEndpoints } from '../../common/api/integrations';
import { client } from './client';

const call = client<typeof integrationEndpoints>();

export const searchInstantApps = async (orgId: string, q: string) =>
  (await call('GET /integrations/:orgId/instant/apps', { params: { orgId }, query: { q: q.trim() } })).apps;

export const fetchInstantTools = (orgId: string, toolkit: string) =>
  call('GET /integrations/:orgId/instant/apps/:toolkit/tools', { params: { orgId, toolkit } });

export const fetchRoomInstant = (orgId: string, roomId: string) =>
  call('GET /integrations/:orgId/rooms/:roomId/instant', { params: { orgId, roomId } });

export const setRoomInstant = (orgId: string, roomId: string, toolkit: string, enabled: boolean) =>
  call('PUT /integrations/:orgId/rooms/:roomId/instant', { params: { orgId, roomId }, body: { toolkit, enabled } });
