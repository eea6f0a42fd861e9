/** What a window knows of an open room, and how it changes with what the server says. All of it is plain data. */
import type { ChatAttachment, ChatMessage, ToolApprovalRequest } from '../../../common/chat';
import type { PloveExtras, RoomServerEvents, SpaceTyper } from '../../../common/room-events';
import type {
  CloudMeta,
  DriveRequest,
  ReviewPing,
  RoomAgent,
  RoomMember,
  RoomParticipant,
} from '../../../common/rooms';
import { type AgentRunStatus, nextAgentStatus, parseAgentStatus, runStatusOf } from './agent-status';
import type { RoomSocket } from './room-socket';

/** Somebody else who is writing to an agent. */
export interface TypingEntry {
  socketId: string;
  name: string;
  agentId: string;
}

/** One message to one agent or to the space channel; without either it is for the room. */
export interface Outgoing {
  agentId?: string;
  text: string;
  extras: PloveExtras;
}

/** A message on its way, with the id that the server stores it under. */
export type Sent = Outgoing & { id: string };

interface Sending extends Sent {
  attachments?: ChatAttachment[];
  at: number;
}

type ByAgent<T> = Record<string, T>;

export interface RoomSocketState {
  /** For what else travels on the room's connection; whoever adds listeners takes them off again. */
  socket: RoomSocket | null;
  connected: boolean;
  /** What the server says as long as it lets nobody in. */
  refusal: string;
  mySocketId: string | null;
  /** Whether the server's transcript has come since the room was opened; until then there is the offline copy at most. */
  isLive: boolean;
  /** Whether the server makes a message once, however often it comes under its sender's id. */
  takesMessageIds: boolean;
  /** What this person has sent and the room doesn't show yet, the oldest first. */
  sending: readonly Sending[];

  /** In order of time. While a message streams, its newest text stands in the stream store. */
  messages: ChatMessage[];
  hasMoreHistory: boolean;
  /** The time back to which the whole room was read from the server; one agent's chat may reach further. */
  historyReachedTs: number | null;
  hasMoreByAgent: ByAgent<boolean>;
  loadingOlderHistory: boolean;

  agents: RoomAgent[];
  statusByAgent: ByAgent<AgentRunStatus>;
  /** What a running agent says that it is doing. */
  statusDetailByAgent: ByAgent<string>;
  errorByAgent: ByAgent<string>;
  diffByAgent: ByAgent<string>;
  /** Error of a run and diff that came last, whichever agent they belong to. */
  agentError: string;
  lastDiff: string;
  cloudMeta: CloudMeta | null;
  /** The room's own model, once the server has pushed one. */
  modelId: string | null;

  participants: RoomParticipant[];
  members: RoomMember[];
  typingByAgent: ByAgent<TypingEntry[]>;
  /** Who is writing in the spaces, this window included. */
  spaceTypists: SpaceTyper[];
  /** The agents that this window's person controls. */
  drivingAgentIds: string[];
  amDriver: boolean;
  /** Who asks this person for control, oldest first. */
  pendingRequests: DriveRequest[];
  /** The requests that this person has answered or dismissed: see `driveRequestId`. */
  answeredRequestIds: readonly string[];
  /** The server tells of all requests at once: its single events say nothing new. */
  listsRequests: boolean;
  /** This person has asked for control. */
  pendingOutgoingDrive: { agentId?: string } | null;

  pendingApprovals: ToolApprovalRequest[];
  openPings: ReviewPing[];
}

export const EMPTY_ROOM: RoomSocketState = {
  socket: null,
  connected: false,
  refusal: '',
  mySocketId: null,
  isLive: false,
  takesMessageIds: false,
  sending: [],
  messages: [],
  hasMoreHistory: false,
  historyReachedTs: null,
  hasMoreByAgent: {},
  loadingOlderHistory: false,
  agents: [],
  statusByAgent: {},
  statusDetailByAgent: {},
  errorByAgent: {},
  diffByAgent: {},
  agentError: '',
  lastDiff: '',
  cloudMeta: null,
  modelId: null,
  participants: [],
  members: [],
  typingByAgent: {},
  spaceTypists: [],
  drivingAgentIds: [],
  amDriver: false,
  pendingRequests: [],
  answeredRequestIds: [],
  listsRequests: false,
  pendingOutgoingDrive: null,
  pendingApprovals: [],
  openPings: [],
};

/** The list that an event should carry; anything else counts as none. */
export const listOf = <T>(value: T[] | null | undefined): T[] => (Array.isArray(value) ? value : []);

const put = <T>(record: ByAgent<T>, key: string, value: T): ByAgent<T> =>
  record[key] === value ? record : { ...record, [key]: value };

export function without<T>(record: ByAgent<T>, key: string): ByAgent<T> {
  if (!(key in record)) return record;
  const { [key]: _, ...rest } = record;
  return rest;
}

/** The list with this record in the place of the held one, or at its end. */
function upsert<T extends { id: string }>(list: T[], record: T): T[] {
  const index = list.findIndex(({ id }) => id === record.id);
  return index < 0 ? [...list, record] : list.with(index, record);
}

/** What waits changes together with its card, which comes before the event that tells of the request alone. */
export function withApproval(
  { pendingApprovals }: Pick<RoomSocketState, 'pendingApprovals'>,
  request: ToolApprovalRequest | undefined,
): Partial<RoomSocketState> {
  if (!request?.id) return {};
  const isPending = request.status === 'pending';
  return {
    pendingApprovals: isPending
      ? upsert(pendingApprovals, request)
      : pendingApprovals.filter(({ id }) => id !== request.id),
  };
}

function upsertPing(pings: ReviewPing[], ping: ReviewPing): ReviewPing[] {
  if (ping.status !== 'open') return pings.filter(({ id }) => id !== ping.id);
  return pings.some(({ id }) => id === ping.id) ? upsert(pings, ping) : [ping, ...pings];
}

/** Keeps only some of those who are typing. */
function filterTyping(typing: ByAgent<TypingEntry[]>, isKept: (entry: TypingEntry) => boolean): ByAgent<TypingEntry[]> {
  if (Object.values(typing).every((entries) => entries.every(isKept))) return typing;
  return Object.fromEntries(
    Object.entries(typing)
      .map(([agentId, entries]) => [agentId, entries.filter(isKept)] as const)
      .filter(([, entries]) => entries.length > 0),
  );
}

/** The same list when nothing about that agent is new. */
function changeAgent(agents: RoomAgent[], agentId: string, change: (agent: RoomAgent) => Partial<RoomAgent>) {
  const index = agents.findIndex(({ id }) => id === agentId);
  const agent = agents[index];
  if (!agent) return agents;
  const next = { ...agent, ...change(agent) };
  return next.status === agent.status && next.modelId === agent.modelId ? agents : agents.with(index, next);
}

type Driving = Pick<RoomSocketState, 'drivingAgentIds' | 'amDriver'>;

/** Which agents the window's own connection drives, and whether it counts as a driver at all. */
function drivingOf({
  participants,
  mySocketId,
  agents,
}: Pick<RoomSocketState, 'participants' | 'mySocketId' | 'agents'>): Driving {
  const me = participants.find(({ socketId }) => socketId === mySocketId);
  const drivingAgentIds = me?.drivingAgentIds ?? (me?.isDriver ? agents.map(({ id }) => id) : []);
  return { drivingAgentIds, amDriver: drivingAgentIds.length > 0 || Boolean(me?.isDriver) };
}

/** Whether the window's person controls that agent. In a room of one agent whoever drives, drives it. */
export const drivesAgent = (
  { drivingAgentIds, agents, amDriver }: Driving & Pick<RoomSocketState, 'agents'>,
  agentId: string | null | undefined,
): boolean => drivingAgentIds.some((id) => id === agentId) || (agents.length <= 1 && amDriver);

/** By which a new request of the same person is another one; early servers have only the connection. */
export const driveRequestId = ({ id, socketId }: DriveRequest): string => id ?? socketId;

type Change = Partial<RoomSocketState>;
type Reducers = {
  [Event in keyof RoomServerEvents]?: (
    state: RoomSocketState,
    ...args: Parameters<RoomServerEvents[Event]>
  ) => Change | null;
};

/** What each event changes, but for those of the transcript. */
export const ROOM_REDUCERS = {
  presence: ({ typingByAgent }, participants) => {
    const here = new Set(participants.map(({ socketId }) => socketId));
    return { participants, typingByAgent: filterTyping(typingByAgent, ({ socketId }) => here.has(socketId)) };
  },
  'members-updated': (_, members) => ({ members: listOf(members) }),

  'agent-status': (state, ...args) => {
    const { agentId, status, detail } = parseAgentStatus(...args);
    const change: Change = {};
    const isOver = status === 'stopped' && agentId !== undefined && state.errorByAgent[agentId] === state.agentError;
    if (status === 'running' || isOver) change.agentError = '';
    else if (status === 'error' && detail) change.agentError = detail;
    if (agentId === undefined) return change;

    const line = status === 'running' ? detail?.trim() : '';
    const { statusDetailByAgent, errorByAgent } = state;
    return {
      ...change,
      statusByAgent: put(state.statusByAgent, agentId, runStatusOf(status)),
      agents: changeAgent(state.agents, agentId, (agent) => ({ status: nextAgentStatus(agent.status, status) })),
      statusDetailByAgent: line ? put(statusDetailByAgent, agentId, line) : without(statusDetailByAgent, agentId),
      errorByAgent:
        // Nobody can have a stopped agent try again.
        status === 'running' || status === 'stopped'
          ? without(errorByAgent, agentId)
          : change.agentError
            ? put(errorByAgent, agentId, change.agentError)
            : errorByAgent,
    };
  },
  agents: (_, agents) => ({ agents }),
  'model-updated': ({ agents }, modelId, agentId) =>
    agentId ? { agents: changeAgent(agents, agentId, () => ({ modelId })) } : { modelId },
  'diff-update': ({ diffByAgent }, lastDiff, agentId) => ({
    lastDiff,
    ...(agentId && { diffByAgent: put(diffByAgent, agentId, lastDiff) }),
  }),
  'cloud-meta': (_, cloudMeta) => ({ cloudMeta }),

  typing: ({ typingByAgent, mySocketId }, { socketId, agentId, name }) => {
    if (!socketId || !agentId || socketId === mySocketId) return null;
    const entries = typingByAgent[agentId] ?? [];
    const index = entries.findIndex((entry) => entry.socketId === socketId);
    // It comes again and again while they type.
    if (entries[index]?.name === name) return null;
    const entry = { socketId, name, agentId };
    const next = index < 0 ? [...entries, entry] : entries.with(index, entry);
    return { typingByAgent: { ...typingByAgent, [agentId]: next } };
  },
  'typing-stop': ({ typingByAgent }, { socketId, agentId }) => ({
    typingByAgent: filterTyping(
      typingByAgent,
      (entry) => entry.socketId !== socketId || Boolean(agentId && entry.agentId !== agentId),
    ),
  }),

  'space-typing': (_, typists) => ({ spaceTypists: listOf(typists) }),

  'drive-requests': (_, { asked, own }) => ({
    pendingRequests: asked,
    pendingOutgoingDrive: own,
    listsRequests: true,
  }),
  'drive-requested': ({ listsRequests, pendingRequests, answeredRequestIds }, request) =>
    listsRequests
      ? null
      : {
          pendingRequests: [...pendingRequests.filter(({ socketId }) => socketId !== request.socketId), request],
          answeredRequestIds: answeredRequestIds.filter((id) => id !== driveRequestId(request)),
        },
  'drive-request-pending': ({ listsRequests }, request) =>
    listsRequests ? null : { pendingOutgoingDrive: request ?? {} },
  'drive-granted': ({ listsRequests }) => (listsRequests ? null : { pendingOutgoingDrive: null, pendingRequests: [] }),
  'drive-released': ({ listsRequests }) => (listsRequests ? null : { pendingOutgoingDrive: null }),

  'tool-approvals': (_, pending) => ({ pendingApprovals: listOf(pending) }),
  'tool-approval-requested': withApproval,
  'tool-approval-resolved': ({ pendingApprovals }, resolved) => ({
    pendingApprovals: pendingApprovals.filter(({ id }) => id !== resolved?.id),
  }),

  'room-pings': (_, pings) => ({ openPings: listOf(pings).filter(({ status }) => status === 'open') }),
  'review-flagged': ({ openPings }, ping) => (ping?.id ? { openPings: upsertPing(openPings, ping) } : null),
  'review-acked': ({ openPings }, ping) => (ping?.id ? { openPings: upsertPing(openPings, ping) } : null),
  'review-dismissed': ({ openPings }, dismissed) => ({
    openPings: openPings.filter(({ id }) => id !== dismissed?.id),
  }),
} satisfies Reducers;

/** The state after a change; the same state when nothing is new, so that nobody is told. */
export function withChange(state: RoomSocketState, change: Change | null): RoomSocketState {
  const isNew = Object.entries(change ?? {}).some(([field, value]) => state[field as keyof RoomSocketState] !== value);
  if (!isNew) return state;
  const next = { ...state, ...change };
  const driving = drivingOf(next);
  const { drivingAgentIds } = state;
  const isSame =
    driving.drivingAgentIds.length === drivingAgentIds.length &&
    driving.drivingAgentIds.every((id, index) => id === drivingAgentIds[index]);
  return { ...next, ...driving, ...(isSame && { drivingAgentIds }) };
}
