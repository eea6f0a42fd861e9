/*
 * Plays both ends of a session against a running server: the people who ask, and the machine whose
 * agents answer. People act through HTTP calls and a socket in the room, the machine through a
 * socket in the worker namespace. A request sent to the room comes back to the machine as a
 * prompt, which is answered with scripted events under the prompt's own ids. A machine has to be
 * ready before a session can seat an agent on it, and runs are played one at a time.
 */
import type { Socket } from 'socket.io-client';
import { io } from 'socket.io-client';
import type { AgentEvent, RunPromptPayload } from '../../src/common/worker';
import { EMPTY_GIT } from '../../src/server/testing/empty-git';
import { workerReady } from '../../src/server/testing/worker-ready';

export interface Client {
  id: string;
  name: string;
  token: string;
}

// biome-ignore lint/suspicious/noExplicitAny: benches read whatever the server answers
export async function call<T = any>({ token }: Client, url: string, method: string, path: string, body?: object) {
  const headers = { authorization: `Bearer ${token}`, ...(body && { 'content-type': 'application/json' }) };
  const response = await fetch(`${url}/api${path}`, { method, headers, body: body && JSON.stringify(body) });
  // Read as text first, so that a failure can quote its start and an empty answer becomes null
  // instead of a parse error.
  const text = await response.text();
  if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${text.slice(0, 300)}`);
  return (text ? JSON.parse(text) : null) as T;
}

/**
 * A namespace in the query is taken out and joined to the url, and the rest is sent as the query.
 * With forceNew each call has a connection of its own, where the library could otherwise share one
 * between namespaces of the same url.
 */
export const connect = ({ token }: Client, url: string, query: Record<string, string>): Promise<Socket> =>
  new Promise((done, fail) => {
    const { namespace = '', ...rest } = query;
    const socket = io(url + namespace, { query: rest, auth: { token }, transports: ['websocket'], forceNew: true });
    socket.once('connect', () => done(socket));
    socket.once('connect_error', fail);
  });

const GIT = { ...EMPTY_GIT, remoteUrl: 'git@github.com:team/payments.git' };
const FOLDER = '/work/payments';

export const NEW_AGENT = {
  label: 'Bolt',
  backend: 'claude-code',
  runtime: 'local',
  authMode: 'cli',
  modelId: 'auto',
  repoPath: FOLDER,
};

/** A machine whose agents say what the bench has them say. */
export async function playMachine(person: Client, url: string, machineId: string) {
  const socket = await connect(person, url, { namespace: '/worker' });
  const prompts: RunPromptPayload[] = [];
  const waiting: ((run: RunPromptPayload) => void)[] = [];
  socket.on('worker:run-prompt', (run) => {
    // A prompt goes to whoever has waited longest, and is queued only if nobody waits. So at most
    // one of the two lists has entries, and prompts are handed out in the order they came.
    const next = waiting.shift();
    if (next) next(run);
    else prompts.push(run);
  });
  const answer = (request: string, reply: string, found: object) =>
    socket.on(request, ({ requestId }) => socket.emit(reply, { requestId, ...found }));
  answer('worker:workspace-git', 'worker:workspace-git-result', { snapshot: GIT });
  answer('worker:workspace-dir', 'worker:workspace-dir-result', { entries: [] });
  answer('worker:prepare-repo', 'worker:repo-prepared', { path: FOLDER });
  answer('worker:list-dirs', 'worker:dirs-listed', { listing: { path: FOLDER, parent: null, roots: [], entries: [] } });
  // Listens before the machine reports itself ready, or a quick answer could be missed.
  const settings = new Promise((done) => socket.once('worker:settings', done));
  socket.emit('worker:ready', workerReady(machineId, { maxConcurrent: 32 }));
  await settings;
  return {
    id: machineId,
    socket,
    nextRun: () => {
      const run = prompts.shift();
      return run ? Promise.resolve(run) : new Promise<RunPromptPayload>((done) => waiting.push(done));
    },
    // Returns once the events are handed to the socket, not when the server has dealt with them.
    say({ roomId, agentId, runId }: RunPromptPayload, ...events: AgentEvent[]) {
      for (const event of events) socket.emit('worker:agent-event', { roomId, agentId, runId, event });
    },
  };
}

export type PlayedMachine = Awaited<ReturnType<typeof playMachine>>;

/** A session of the workspace with one agent on that machine. */
export async function openSession(person: Client, url: string, orgId: string, machine: PlayedMachine, name: string) {
  const room: string = (await call(person, url, 'POST', '/rooms', { name, orgId, controlMode: 'open' })).id;
  const seat = { ...NEW_AGENT, machineId: machine.id };
  const agentId: string = (await call(person, url, 'POST', `/rooms/${room}/agents`, seat)).id;
  const socket = await connect(person, url, { roomId: room });
  socket.on('error', (sentence) => console.error(sentence));
  return { id: room, agentId, socket };
}

type Session = Awaited<ReturnType<typeof openSession>>;

/** Asks the agent for something, has it look at files and change one, and waits until the run is over. */
export async function playRun(
  { socket, agentId }: Session,
  machine: PlayedMachine,
  texts: Record<'request' | 'output' | 'reply', string>,
  number: number,
) {
  // Set up before the request is sent, so that no status is missed. An idle that comes before any
  // running is left over from earlier and doesn't count: of idle, running, idle, the last one ends
  // the wait. The listener then removes itself, or each further run would add one to the same
  // socket.
  const idle = new Promise<void>((done) => {
    let hasRun = false;
    socket.on('agent-status', function follow(id: string, status: string) {
      hasRun ||= status === 'running';
      if (id !== agentId || status !== 'idle' || !hasRun) return;
      socket.off('agent-status', follow);
      done();
    });
  });
  socket.emit('plove-message', agentId, texts.request, null);
  // Takes the machine's next prompt, whichever agent it is for, so two runs must not be played on
  // one machine at once.
  const run = await machine.nextRun();
  const usage = { inputTokens: 9000, outputTokens: 700, cacheReadTokens: 50_000, cacheWriteTokens: 2000 };
  const path = `${FOLDER}/src/part${number}.ts`;
  // The output is sent five times: as the thinking, by each of the three tools and by the edit. An
  // output of 1000 characters thus makes about 5000 for a run.
  machine.say(
    run,
    { kind: 'session', sessionId: `conversation-${agentId}` },
    { kind: 'thinking_final', text: texts.output },
    ...['Read', 'Grep', 'Bash'].flatMap((name, index): AgentEvent[] => [
      { kind: 'tool_start', callId: `call-${number}-${index}`, name, detail: 'src' },
      { kind: 'tool_done', callId: `call-${number}-${index}`, name, detail: texts.output },
    ]),
    {
      kind: 'tool_done',
      callId: `edit-${number}`,
      name: 'Edit',
      detail: texts.output,
      path,
      diffPatch: '@@ -1 +1 @@\n-a\n+b\n',
    },
    { kind: 'assistant_final', text: texts.reply },
    { kind: 'done', result: texts.reply, usage },
  );
  await idle;
}
