/*
 * Measures two waits in a room: how long a batch of an agent's reply takes to reach 50 listeners,
 * and how long a room of 4,000 messages takes to open. Both use one test server in this process,
 * while the listeners run in a child process. For the relay a played machine sends the agent's
 * events, the server's broadcasts are stamped as they leave, and the child reports when each
 * arrived. Opening is compared with a bare read of the room's rows, so that limit follows the
 * speed of the machine.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Socket } from 'socket.io-client';
import type { ChatMessage } from '../src/common/chat';
import type { RunPromptPayload } from '../src/common/worker';
import type * as Keeping from '../src/server/core/transaction';
import type * as Messages from '../src/server/runs/messages';
import type * as TestMachines from '../src/server/testing/machine';
import type * as TestServers from '../src/server/testing/server';
import type { TestPerson, TestServer } from '../src/server/testing/server';
import { openServerModules } from './load/server-modules';

const LISTENERS = 50;
const DELTAS = 100;
const MAX_RELAY_MS = 5;
const MESSAGES = 4000;
const MAX_TIMES_READING = 2;

/** What people wait for in a room: an agent's words, and the room itself. */
export async function run(): Promise<{ name: string; value: string; limit?: string; ok?: boolean }[]> {
  const { load, close } = await openServerModules();
  const { startTestServer } = await load<typeof TestServers>('testing/server');
  const server = await startTestServer();
  try {
    const owner = await server.person('Owner');
    // Awaited before the opening times are taken, so the two don't slow each other down.
    const relay = await relayTime(server, owner, await load('testing/machine'));
    const [reading, opening] = await openingTimes(server, owner, {
      ...(await load<typeof Keeping>('core/transaction')),
      ...(await load<typeof Messages>('runs/messages')),
    });
    return [
      {
        name: `one more word of a reply to ${LISTENERS} listeners`,
        value: `${relay.toFixed(1)} ms`,
        limit: `${MAX_RELAY_MS} ms`,
        ok: relay <= MAX_RELAY_MS,
      },
      {
        name: `opening a room of ${MESSAGES} messages, against reading its rows`,
        value: `${(opening / reading).toFixed(2)} times (${opening.toFixed(1)} ms)`,
        limit: `${MAX_TIMES_READING} times`,
        ok: opening <= reading * MAX_TIMES_READING,
      },
    ];
  } finally {
    await server.close();
    await close();
  }
}

/**
 * Sorts in place and takes the upper middle for an even count; an empty list would give undefined.
 */
const middle = (times: number[]) => times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;

/** The listeners live in a process of their own, as they do in real life; both tell the time by the system's clock. */
const LISTENER = `
import { io } from 'socket.io-client';
const [url, token, roomId, count] = process.argv.slice(1);
let here = 0;
const heard = [];
for (let i = 0; i < Number(count); i++) {
  const socket = io(url, { query: { roomId }, auth: { token }, transports: ['websocket'], forceNew: true });
  socket.on('room-snapshot', () => ++here === Number(count) && console.log('ready'));
  socket.on('chat-delta', (_id, text, status) => {
    heard.push([text.length, Number(process.hrtime.bigint() / 1000n)]);
    if (status !== 'streaming' && --here === 0) {
      console.log(JSON.stringify(heard));
      process.exit();
    }
  });
}`;

/** The median time between sending a batch and its arrival at one of the listeners. */
async function relayTime(server: TestServer, owner: TestPerson, { playMachine }: typeof TestMachines): Promise<number> {
  const roomId = (await owner.call('POST', '/rooms', { name: 'Session' })).body.id;
  const machine = await playMachine(owner, 'laptop');
  // The answers are in place before the agent is added, the first request here that names this
  // machine and a path on it.
  answerFolders(machine);
  const seat = { label: 'Bolt', backend: 'cursor', runtime: 'local', authMode: 'cli', repoPath: '/work' };
  const agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...seat, machineId: 'laptop' })).body.id;

  // With -e there is no script path in argv, so the child finds the address of the server at index
  // 1.
  const args = ['--input-type=module', '-e', LISTENER, server.url, owner.token, roomId, String(LISTENERS)];
  const listeners = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
  // Set up early, since the exit could otherwise come before anybody listens for it.
  const ended = once(listeners, 'exit');
  let output = '';
  listeners.stdout.setEncoding('utf8').on('data', (text: string) => {
    output += text;
  });
  // The child prints "ready" once all 50 sockets have had their snapshot. Output can arrive in
  // pieces, so the collected text is searched and not the single chunk.
  while (!output.includes('ready')) await once(listeners.stdout, 'data');

  /** When each batch left, by the length of its text. */
  const sent = new Map<number, number>();
  // Wraps the adapter's method and keeps the original bound, so packets go out as before and only
  // chat deltas are stamped. In the packet's data the event name comes first, then the id and the
  // text. The stamp is taken before the broadcast, so the server's own sending counts towards the
  // relay. Both sides use whole microseconds.
  const { adapter } = server.ctx.io.of('/');
  const broadcast = adapter.broadcast.bind(adapter);
  adapter.broadcast = (packet, options) => {
    if (packet.data?.[0] === 'chat-delta') sent.set(packet.data[2].length, Number(process.hrtime.bigint() / 1000n));
    broadcast(packet, options);
  };

  const window = await owner.socket({ roomId });
  // The listener is attached before the message goes out, so the prompt can't be missed. Its runId
  // has to go into every event that the machine sends.
  const prompt = new Promise<RunPromptPayload>((done) => machine.once('worker:run-prompt', done));
  window.emit('plove-message', agentId, 'Write', null);
  const { runId } = await prompt;
  const say = (event: object) => machine.emit('worker:agent-event', { roomId, agentId, runId, event });
  const line = 'The agent goes on writing its reply, and everybody reads along. ';
  // Each delta carries the whole text so far: 64 characters, then 128, up to 6,400. The growing
  // length is what pairs an arrival with its stamp. The pause of 60 ms spreads the deltas out
  // instead of sending them in one burst.
  for (let count = 1; count <= DELTAS; count++) {
    say({ kind: 'assistant_delta', text: line.repeat(count) });
    await new Promise((next) => setTimeout(next, 60));
  }
  // Ends the reply. Each listener counts itself out at the first status other than streaming, and
  // the last one prints all arrivals and ends the child.
  say({ kind: 'done', result: '' });
  await ended;
  // Skips the "ready" line and starts at the first bracket, where the JSON begins.
  const heard: [number, number][] = JSON.parse(output.slice(output.indexOf('[')));
  // Microseconds become milliseconds: sent at 5,000 and heard at 7,500 gives 2.5.
  return middle(heard.map(([length, at]) => (at - sent.get(length)!) / 1000));
}

/**
 * Plays a machine whose folders are empty and hold no repository. Each answer repeats the
 * requestId, which ties it to its question.
 */
function answerFolders(machine: Socket): void {
  machine.on('worker:list-dirs', ({ requestId, path }) =>
    machine.emit('worker:dirs-listed', { requestId, listing: { path, parent: null, roots: [], entries: [] } }),
  );
  machine.on('worker:workspace-git', ({ requestId }) =>
    machine.emit('worker:workspace-git-result', { requestId, error: 'There is nothing here' }),
  );
  machine.on('worker:workspace-dir', ({ requestId }) =>
    machine.emit('worker:workspace-dir-result', { requestId, entries: [] }),
  );
}

/** The middle times of reading all rows of a room, and of opening it up to the first full view. */
async function openingTimes(
  server: TestServer,
  owner: TestPerson,
  { transaction, addMessage }: typeof Keeping & typeof Messages,
): Promise<[number, number]> {
  const { ctx } = server;
  const roomId = (await owner.call('POST', '/rooms', { name: 'Long session' })).body.id;
  transaction(ctx, () => {
    for (let i = 0; i < MESSAGES; i++) {
      const call: Partial<ChatMessage> = {
        role: 'tool',
        toolName: 'Bash',
        content: `$ run ${i}\n\n${'output\n'.repeat(150)}`,
      };
      const reply: Partial<ChatMessage> = {
        role: 'assistant',
        content: `Message ${i}. ${'Some words more. '.repeat(20)}`,
      };
      // The spread comes last, so it overrides the role and content given before it: odd messages
      // become tool calls with 150 lines of output, even ones stay replies.
      addMessage(ctx, { roomId, role: 'assistant', content: '', status: 'done', ...(i % 2 ? call : reply) });
    }
  });
  const rows = ctx.db.prepare('SELECT * FROM messages WHERE room_id = ? ORDER BY ts');
  const reading: number[] = [];
  const opening: number[] = [];
  // Reading and opening alternate within each round, so both see the same conditions, and the
  // middle of 25 is the thirteenth.
  for (let round = 0; round < 25; round++) {
    let start = performance.now();
    rows.all(roomId);
    reading.push(performance.now() - start);
    start = performance.now();
    await owner.call('POST', `/rooms/${roomId}/open`);
    // The socket is handed over in a callback, where the snapshot's listener is attached at once,
    // and the promise resolves only when the snapshot is there.
    const socket = await new Promise<Socket>((done) => {
      void owner.socket({ roomId }, '', (opened) => opened.once('room-snapshot', () => done(opened)));
    });
    opening.push(performance.now() - start);
    // Comes after the time is taken, and keeps sockets from piling up in the room over the rounds.
    socket.disconnect();
  }
  return [middle(reading), middle(opening)];
}
