import type { InstantApp, InstantTool, RoomInstantState } from '../../common/hosted-apps';
import { apiJson, query, segment } from './request';

const hub = (orgId: string) => `/integrations/${segment(orgId)}`;
const roomInstant = (orgId: string, roomId: string) => `${hub(orgId)}/rooms/${segment(roomId)}/instant`;

export const searchInstantApps = async (orgId: string, q: string) =>
  (await apiJson<{ apps: InstantApp[] }>(`${hub(orgId)}/instant/apps${query({ q: q.trim() })}`)).apps;

export const fetchInstantTools = (orgId: string, toolkit: string) =>
  apiJson<{ tools: InstantTool[]; priceLabel?: string }>(`${hub(orgId)}/instant/apps/${segment(toolkit)}/tools`);

export const fetchRoomInstant = (orgId: string, roomId: string) =>
  apiJson<RoomInstantState>(roomInstant(orgId, roomId));

export const setRoomInstant = (orgId: string, roomId: string, toolkit: string, enabled: boolean) =>
  apiJson<RoomInstantState>(roomInstant(orgId, roomId), { method: 'PUT', body: { toolkit, enabled } });
