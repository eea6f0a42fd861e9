/*
 * Plays both ends of a room for tests: a person's window and the machine that runs the agents.
 * `enter` opens a socket and `follow` folds each event into the window's state, which tests then
 * read or poll. `playAgents` connects to the `/worker` namespace, records the prompts and aborts
 * it is sent, and answers the server's other requests from a table. A test sends a message from a
 * window, takes the prompt from the machine and replies with `say`. Both ends attach their
 * listeners before the socket connects.
 */
import type { Socket } from 'socket.io-client';
import { vi } from 'vitest';
import type { ChatMessage, ToolApprovalRequest } from '../../common/chat';
import type { PloveExtras } from '../../common/room-events';
import type { RoomAgent, RoomSnapshot } from '../../common/rooms';
import {
  type ActiveRun,
  type AgentEvent,
  type RunPromptPayload,
  WORKER_ANSWERS,
  type WorkerRequestName,
} from '../../common/worker';
import { EMPTY_GIT } from './empty-git';
import { nextEvent, type TestPerson } from './server';
import { workerReady } from './worker-ready';

/** For tests: one window of a person in a room, which keeps what it is told as the app's pages do. */
export interface TestWindow {
  socket: Socket;
  /**
   * Stays unset if the person is kicked before a first snapshot comes.
   */
  snapshot: RoomSnapshot;
  messages: ChatMessage[];
  agents: RoomAgent[];
  approvals: ToolApprovalRequest[];
  /** The last status of each agent, with its detail. */
  statuses: Record<string, string>;
  errors: string[];
  /**
   * `undefined` until it happens; `null` means kicked without a reason, so compare with
   * `undefined` and don't test for truth.
   */
  kicked: string | null | undefined;
  /** Everything but the transcript, as "event" and its arguments. */
  heard: unknown[][];
  /** The first argument of the event's last occurrence. */
  last<T>(event: string): T | undefined;
  /** What stands in the chat, one line for each message. */
  chat(): string[];
  /** Sends the agent a message, and waits until it has begun: by what was heard since, as a quick run is soon over. */
  begin(agentId: string, text: string, extras?: PloveExtras | null): Promise<void>;
}

export async function enter(person: Pick<TestPerson, 'socket'>, roomId: string): Promise<TestWindow> {
  const window = {
    messages: [],
    agents: [],
    approvals: [],
    statuses: {},
    errors: [],
    kicked: undefined,
    heard: [],
    last: (event: string) => window.heard.findLast(([name]) => name === event)?.[1],
    chat: () => window.messages.map(shown),
    async begin(agentId, text, extras = null) {
      // With 12 events heard so far, only those from index 12 on count, so an earlier `running` of
      // the same agent can't pass for this one.
      const { length } = window.heard;
      window.socket.emit('plove-message', agentId, text, extras);
      const hasBegun = ([event, id, status]: unknown[]) =>
        event === 'agent-status' && id === agentId && status === 'running';
      await vi.waitUntil(() => window.heard.slice(length).some(hasBegun));
    },
  } as Partial<TestWindow> as TestWindow;
  // `follow` is hooked in before the connection is made, because the first snapshot may come at
  // once and later listeners would miss it.
  window.socket = await person.socket({ roomId, name: 'Whoever' }, '', (socket) => follow(window, socket));
  await vi.waitUntil(() => window.snapshot || window.kicked !== undefined);
  return window;
}

function follow(window: TestWindow, socket: Socket): void {
  const put = (message: ChatMessage) => {
    // A known id is merged, so fields that the newer message lacks are kept; an unknown id is
    // appended.
    const index = window.messages.findIndex(({ id }) => id === message.id);
    if (index < 0) window.messages.push(message);
    else window.messages[index] = { ...window.messages[index], ...message };
    // Older pages of history can arrive after newer messages, so the order comes from `ts`. Equal
    // times keep the order they had.
    window.messages.sort((a, b) => a.ts - b.ts);
  };
  socket.onAny((...event) => window.heard.push(event));
  socket.on('room-snapshot', (snapshot: RoomSnapshot) => {
    window.snapshot = snapshot;
    window.agents = snapshot.agents;
    window.approvals = snapshot.pendingApprovals;
    // Without further history the snapshot is the whole transcript, so held messages that it lacks
    // have to go. Otherwise it is merged into what is held, and older pages already loaded stay.
    if (!snapshot.hasMoreHistory) window.messages = [];
    snapshot.messages.forEach(put);
  });
  socket.on('chat-message', put);
  socket.on('chat-history-page', ({ messages }: { messages: ChatMessage[] }) => messages.forEach(put));
  socket.on('chat-resync', ({ messages }: { messages: ChatMessage[] }) => messages.forEach(put));
  socket.on('chat-delta', (id: string, content: string, status: ChatMessage['status'], more) => {
    // The content replaces what is held and isn't added to it. A delta for an unknown message is
    // ignored, and an empty `thinking` leaves the earlier one in place.
    const held = window.messages.find((message) => message.id === id);
    if (held) put({ ...held, content, status, ...(more?.thinking && { thinking: more.thinking }) });
  });
  socket.on('agent-status', (agentId: string, status: string, detail: string | null) => {
    window.statuses[agentId] = detail ? `${status}: ${detail}` : status;
  });
  socket.on('agents', (agents: RoomAgent[]) => {
    window.agents = agents;
  });
  socket.on('tool-approval-requested', (request: ToolApprovalRequest) => window.approvals.push(request));
  socket.on('tool-approval-resolved', ({ id }: { id: string }) => {
    window.approvals = window.approvals.filter((request) => request.id !== id);
  });
  socket.on('error', (sentence: string) => window.errors.push(sentence));
  socket.on('kicked', (reason: string | null) => {
    window.kicked = reason;
  });
}

/**
 * A user's message reads `Owner: Hi`. A tool message that is still streaming, with the content
 * `a.txt`, reads `streaming! [Edit] a.txt`. Parts that don't apply add nothing.
 */
const shown = (message: ChatMessage) =>
  [
    message.status === 'streaming' || message.status === 'error' ? `${message.status}! ` : '',
    message.role === 'user' ? `${message.senderName}: ` : '',
    message.role === 'tool' ? `[${message.toolName}] ` : '',
    message.role === 'system' ? '* ' : '',
    message.thinking ? `(${message.thinking}) ` : '',
    message.content,
    message.planStatus ? ` {plan ${message.planStatus}}` : '',
    message.approval ? `{approval ${message.approval.status}}` : '',
  ].join('');

/** For tests: a machine whose agents do and say what the test has them say. */
export interface PlayedMachine {
  id: string;
  socket: Socket;
  /**
   * Grows in order of arrival and nothing here removes from it, so an index taken earlier stays
   * valid.
   */
  prompts: RunPromptPayload[];
  aborts: { roomId: string; agentId?: string }[];
  /** The next run that the machine is asked for. */
  nextPrompt(): Promise<RunPromptPayload>;
  /** What the run says. */
  say(run: RunPromptPayload, ...events: AgentEvent[]): void;
}

/**
 * Canned answers that touch no disk. `worker:prepare-repo` has none, so a test that needs it
 * passes its own in `answers` or uses `playCheckouts`.
 */
const ANSWERS: { [K in WorkerRequestName]?: (request: never) => object } = {
  'worker:list-dirs': ({ path }: { path: string }) => ({ listing: { path, parent: null, roots: [], entries: [] } }),
  'worker:workspace-git': () => ({ snapshot: EMPTY_GIT }),
  'worker:finalize-git': ({ branch }: { branch: string }) => ({ pushed: false, branch }),
  'worker:workspace-dir': () => ({ entries: [] }),
  'worker:list-models': () => ({ models: [{ id: 'auto', displayName: 'Auto' }] }),
};

export async function playAgents(
  person: TestPerson,
  id: string,
  {
    answers,
    ...more
  }: {
    answers?: typeof ANSWERS;
    maxConcurrent?: number;
    activeRuns?: ActiveRun[];
    unanswered?: string[];
    startId?: string;
  } = {},
): Promise<PlayedMachine> {
  const machine: PlayedMachine = {
    id,
    socket: null as never,
    prompts: [],
    aborts: [],
    async nextPrompt() {
      // Only a run that arrives after the call counts: call this before causing the run, and await
      // it afterwards.
      const before = machine.prompts.length;
      return vi.waitUntil(() => machine.prompts[before]);
    },
    say({ roomId, agentId, runId }, ...events) {
      for (const event of events) machine.socket.emit('worker:agent-event', { roomId, agentId, runId, event });
    },
  };
  machine.socket = await person.socket({}, '/worker', (socket) => {
    socket.on('worker:run-prompt', (prompt: RunPromptPayload) => machine.prompts.push(prompt));
    socket.on('worker:abort', (abort: { roomId: string }) => machine.aborts.push(abort));
    // A test's own answer replaces the canned one of the same name; it may be plain or a promise.
    for (const [name, answer] of Object.entries({ ...ANSWERS, ...answers })) {
      socket.on(name, async (request: { requestId: string }) => {
        const found = await (answer as (request: object) => object)(request);
        socket.emit(WORKER_ANSWERS[name as WorkerRequestName], { requestId: request.requestId, ...found });
      });
    }
  });
  // Listening starts before `worker:ready` goes out, so the reply can't slip by. The machine is
  // handed to the test only once that reply has come.
  const settings = nextEvent(machine.socket, 'worker:settings');
  machine.socket.emit('worker:ready', workerReady(id, more));
  await settings;
  return machine;
}

/**
 * The body for adding an agent, except `machineId`, which the caller adds for the machine it
 * plays.
 */
export const NEW_AGENT = {
  label: 'Bolt',
  backend: 'claude-code',
  runtime: 'local',
  authMode: 'cli',
  modelId: 'auto',
  planMode: false,
  seedContext: false,
  repoPath: '/work/project',
};
