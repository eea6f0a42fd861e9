import type {
  AgentAuthMode,
  AgentFaceConfig,
  AgentRuntime,
  ApprovalMode,
  ControlMode,
  IntegrationJob,
  RoomAgent,
  RoomInfo,
  RoomListItem,
  RoomMember,
  RoomVisibility,
} from '../../common/rooms';
import type { AgentBackendKind, ModelOption } from '../../common/worker';
import { API_BASE } from './platform';
import { type ApiRequest, apiJson, apiSend, query, readErrorBody, segment } from './request';
import { authHeaders, authHeadersFast, invalidateAuthToken } from './token';

export interface SlackWebhookStatus {
  configured: boolean;
  hint: string | null;
  envFallback: boolean;
}

export interface IntegrationResult {
  status: string;
  queuedBehind?: { label: string };
  integrationBranch?: string;
  prUrl?: string;
  integratorAgentId?: string;
  job?: IntegrationJob;
}

export interface RoomPerson {
  userId: string;
  name: string;
  avatarUrl: string | null;
}

export interface NewRoom {
  name: string;
  controlMode: ControlMode;
  approvalMode: ApprovalMode;
  orgId?: string;
  visibility?: RoomVisibility;
}

export interface NewRoomAgent {
  label: string;
  face: AgentFaceConfig;
  backend: AgentBackendKind;
  runtime: AgentRuntime;
  authMode: AgentAuthMode;
  modelId: string;
  planMode: boolean;
  seedContext: boolean;
  machineId?: string;
  repoPath?: string;
  scopePath?: string;
  repoUrl?: string;
  startingRef?: string;
  autoCreatePR?: boolean;
  hasRepo?: boolean;
  apiKey?: string;
  anthropicApiKey?: string;
  openaiApiKey?: string;
}

const room = (id: string) => `/rooms/${segment(id)}`;
const seat = (roomId: string, agentId: string) => `${room(roomId)}/agents/${segment(agentId)}`;

/** These calls say the server's sentence and raise no plan-limit notice. */
const ask = <T>(path: string, fallback: string, request?: ApiRequest) =>
  apiJson<T>(path, { failure: 'quiet', fallback, ...request });
const tell = (path: string, fallback: string, request?: ApiRequest) =>
  apiSend(path, { method: 'POST', failure: 'quiet', fallback, ...request });

export const fetchRooms = (options?: { orgId?: string }) =>
  apiJson<RoomListItem[]>(`/rooms${query({ orgId: options?.orgId })}`, {
    failure: 'fixed',
    fallback: 'Failed to fetch rooms',
  });

export const fetchRoom = (id: string) => apiJson<RoomInfo>(room(id), { failure: 'fixed', fallback: 'Room not found' });

/** A refused opening, with the status that says whether trying again makes sense. */
export class RoomOpenError extends Error {
  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
  }
}

/** Opens the room for the signed-in person and lets them in where the room allows it. */
export async function openRoom(id: string): Promise<RoomInfo> {
  const answer = await fetch(`${API_BASE}${room(id)}/open`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...(await authHeadersFast()) },
  });
  if (answer.ok) return answer.json();
  if (answer.status === 401) invalidateAuthToken();
  throw new RoomOpenError((await readErrorBody(answer)).error || 'Failed to open room', answer.status);
}

export const fetchOrJoinRoom = openRoom;

export const createRoom = (data: NewRoom) =>
  apiJson<RoomInfo>('/rooms', { method: 'POST', body: data, fallback: 'Failed to create room' });

export const updateRoomSettings = (id: string, data: { controlMode?: ControlMode; approvalMode?: ApprovalMode }) =>
  ask<RoomInfo>(`${room(id)}/settings`, 'Failed to update room settings', { method: 'PATCH', body: data });

export const setRoomVisibility = (roomId: string, visibility: RoomVisibility) =>
  apiJson<RoomInfo>(`${room(roomId)}/visibility`, {
    method: 'PATCH',
    body: { visibility },
    fallback: 'Failed to change who can see this session',
  });

/** Names and pictures of people of a room; a refusal reads as nobody. */
export async function fetchRoomPeople(roomId: string, userIds: string[]): Promise<RoomPerson[]> {
  if (userIds.length === 0) return [];
  const answer = await fetch(`${API_BASE}${room(roomId)}/people${query({ ids: userIds.join(',') })}`, {
    headers: await authHeaders(),
  });
  return answer.ok ? (((await answer.json()) as { people?: RoomPerson[] }).people ?? []) : [];
}

export const stopRoom = (id: string) => tell(`${room(id)}/stop`, 'Failed to stop room');
export const archiveRoom = (id: string) => tell(`${room(id)}/archive`, 'Failed to archive room');
export const abortRoomRun = (id: string, agentId?: string) =>
  tell(`${room(id)}/abort`, 'Failed to abort run', { body: agentId ? { agentId } : {} });

export const ackRoomPing = (roomId: string, pingId: string, name: string) =>
  ask<unknown>(`${room(roomId)}/pings/${segment(pingId)}/ack`, 'Failed to acknowledge ping', {
    method: 'POST',
    body: { name },
  });

export const fetchRoomMembers = async (roomId: string) =>
  (await ask<{ members?: RoomMember[] }>(`${room(roomId)}/members`, 'Failed to fetch members')).members ?? [];

export const updateRoomMemberRole = async (roomId: string, userId: string, role: 'editor' | 'viewer') =>
  (
    await ask<{ members?: RoomMember[] }>(
      `${room(roomId)}/members/${segment(userId)}`,
      'Failed to update member role',
      { method: 'PATCH', body: { role } },
    )
  ).members ?? [];

export const removeRoomMember = (roomId: string, userId: string) =>
  tell(`${room(roomId)}/members/remove`, 'Failed to remove member', { body: { userId } });

const slackPath = (roomId: string) => `${room(roomId)}/slack-webhook`;
export const fetchRoomSlackWebhook = (roomId: string) =>
  ask<SlackWebhookStatus>(slackPath(roomId), 'Failed to load Slack status');
export const setRoomSlackWebhook = (roomId: string, webhookUrl: string) =>
  ask<{ hint: string | null }>(slackPath(roomId), 'Failed to save Slack webhook', {
    method: 'PUT',
    body: { webhookUrl },
  });
export const clearRoomSlackWebhook = (roomId: string) =>
  ask<unknown>(slackPath(roomId), 'Failed to remove Slack webhook', { method: 'DELETE' });
export const testRoomSlackWebhook = (roomId: string) =>
  ask<{ used: string }>(`${slackPath(roomId)}/test`, 'Failed to send test message', { method: 'POST' });

export const fetchRoomModels = async (roomId: string, agentId?: string) =>
  (await ask<{ models: ModelOption[] }>(`${room(roomId)}/models${query({ agentId })}`, 'Failed to list models')).models;

export const updateRoomModel = (roomId: string, modelId: string, agentId?: string) =>
  ask<RoomInfo>(`${room(roomId)}/model`, 'Failed to update model', {
    method: 'PATCH',
    body: { modelId, agentId: agentId || undefined },
  });

export const updateRoomCursorSession = (roomId: string, cursorSessionId: string | null, agentId?: string) =>
  ask<RoomInfo>(`${room(roomId)}/cursor-session`, 'Failed to update Cursor chat', {
    method: 'PATCH',
    body: { cursorSessionId, agentId },
  });

export const addRoomAgent = (roomId: string, data: NewRoomAgent) =>
  ask<RoomAgent>(`${room(roomId)}/agents`, 'Failed to add agent', { method: 'POST', body: data });

export const updateRoomAgent = (roomId: string, agentId: string, data: { label?: string; planMode?: boolean }) =>
  ask<unknown>(seat(roomId, agentId), 'Failed to update agent', { method: 'PATCH', body: data });

/** Whether the folder is free for an agent; a refusal is an answer, not a failure. */
export async function validateAgentScope(
  roomId: string,
  scopePath?: string | null,
  excludeAgentId?: string,
): Promise<{ ok: true } | { ok: false; error: string }> {
  const answer = await fetch(`${API_BASE}${room(roomId)}/agents/validate-scope`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...(await authHeaders()) },
    body: JSON.stringify({ scopePath: scopePath ?? null, excludeAgentId }),
  });
  if (answer.ok) return { ok: true };
  return { ok: false, error: (await readErrorBody(answer)).error || 'Scope overlaps with another agent' };
}

export const stopRoomAgent = (roomId: string, agentId: string) =>
  tell(`${seat(roomId, agentId)}/stop`, 'Failed to stop agent');

export const integrateRoomAgent = (roomId: string, agentId: string) =>
  ask<IntegrationResult>(`${seat(roomId, agentId)}/integrate`, 'Failed to integrate agent', { method: 'POST' });
