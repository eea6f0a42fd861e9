// The other computers of the load bench, each kind in a process of its own: `clients.mjs agents|windows|attacker`.
import { once } from 'node:events';
import { request } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import { io } from 'socket.io-client';
import { WebSocket } from 'undici';

const DELTA_MS = 100;
const SIDEBAR_MS = 10_000;
const DASHBOARD_MS = 5000;
const HOST_MS = 30_000;
const LINE = 'More words. ';

const connect = (url, token, query) => io(url, { query, auth: { token }, transports: ['websocket'], forceNew: true });

/** A worker in whose folders no project would start anything by itself, which the server asks before a first run. */
async function startWorker(url, token, ready) {
  const worker = connect(`${url}/worker`, token);
  worker.on('worker:workspace-dir', ({ requestId }) =>
    worker.emit('worker:workspace-dir-result', { requestId, entries: [] }),
  );
  worker.emit('worker:ready', ready);
  await new Promise((done) => worker.once('worker:settings', done));
  return worker;
}

/** Streams a reply in each room and listens to it there; answers each message with the delays since the last. */
async function agents({ url, runs }) {
  let delays = [];
  for (const { token, roomId, agentId, ready } of runs) {
    const worker = await startWorker(url, token, ready);
    const window = connect(url, token, { roomId });
    window.emit('plove-message', agentId, 'Write', null);
    const { runId } = await new Promise((done) => worker.once('worker:run-prompt', done));
    /** When each delta left, oldest first; it has arrived with the first text that holds it. */
    const waiting = [];
    window.on('chat-delta', (_id, text) => {
      while (waiting[0]?.length <= text.length) delays.push(performance.now() - waiting.shift().at);
    });
    let text = '';
    setInterval(() => {
      text += LINE;
      waiting.push({ length: text.trim().length, at: performance.now() });
      worker.emit('worker:agent-event', { roomId, agentId, runId, event: { kind: 'assistant_delta', text } });
    }, DELTA_MS);
  }
  process.on('message', () => {
    process.send(delays);
    delays = [];
  });
}

/**
 * Polls as the app does: each window's sidebar and its host, and in every fifth window the dashboard. Where there are
 * `rooms`, each window has one of them open.
 */
async function windows({ url, orgId, tokens, rooms = [] }) {
  /** Answers the tag of the list. Like the app, it takes what changed since its last one. */
  const load = (token, query, etag = '') =>
    new Promise((done) => {
      const known = [etag, '"changes"'].filter(Boolean).join(', ');
      const headers = { authorization: `Bearer ${token}`, 'if-none-match': known };
      request(`${url}/api/rooms?orgId=${orgId}${query}`, { headers }, (response) => {
        if (response.statusCode >= 400) throw new Error(`The list was refused with ${response.statusCode}.`);
        response.resume().once('end', () => done(response.headers.etag ?? ''));
      })
        // The server may have been stopped first.
        .on('error', () => done(etag))
        .end();
    });
  /** Windows have been open for long, so each begins with the list that its person has loaded by now. */
  const loaded = new Map();
  async function poll(token, query, everyMs) {
    let etag = await loaded.get(token + query);
    await delay(Math.random() * everyMs);
    for (;;) {
      void load(token, query, etag).then((next) => {
        etag = next;
      });
      await delay(everyMs);
    }
  }
  for (const token of new Set(tokens)) {
    for (const query of ['&archived=0', '']) loaded.set(token + query, await load(token, query));
  }
  for (const [index, token] of tokens.entries()) {
    const roomId = rooms[index % rooms.length];
    if (roomId) connect(url, token, { roomId });
    poll(token, '&archived=0', SIDEBAR_MS);
    poll(token, '&archived=0', HOST_MS);
    if (index % 5 === 0) poll(token, '', DASHBOARD_MS);
  }
}

/** Names the requests that it knows, and sends the one that a message names. */
function attacker({ url, token, ready, agent }) {
  const post = (path, body) => async () => {
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
    await (await fetch(`${url}/api${path}`, { method: 'POST', headers, body })).text();
  };
  const send =
    (...packets) =>
    async () => {
      const socket = new WebSocket(`${url.replace('http', 'ws')}/socket.io/?EIO=4&transport=websocket`);
      const closed = once(socket, 'close');
      for (const packet of packets) {
        await once(socket, 'message');
        socket.send(packet);
      }
      await closed;
    };
  /** Has the server read the folder of a machine that says this about it. */
  const look = (found) => async () => {
    const worker = await startWorker(url, token, agent.ready);
    worker.on('worker:workspace-git', ({ requestId }) =>
      worker.emit('worker:workspace-git-result', {
        requestId,
        snapshot: { ...agent.git, ...found },
      }),
    );
    const path = `/api/rooms/${agent.roomId}/agents/${agent.agentId}/workspace/git`;
    await (await fetch(url + path, { headers: { authorization: `Bearer ${token}` } })).text();
    // The server goes on for a while with what it was told.
    await delay(3000);
    worker.disconnect();
  };
  /** Has an agent on that machine report these events, of which the server makes messages. */
  const report = (events) => async () => {
    const worker = await startWorker(url, token, agent.ready);
    const window = connect(url, token, { roomId: agent.roomId });
    window.emit('plove-message', agent.agentId, 'Write', null);
    const { runId } = await new Promise((done) => worker.once('worker:run-prompt', done));
    for (const event of events) {
      worker.emit('worker:agent-event', { roomId: agent.roomId, agentId: agent.agentId, runId, event });
    }
    worker.emit('worker:agent-event', { ...agent, runId, event: { kind: 'done', result: '' } });
    await delay(5000);
    window.disconnect();
    worker.disconnect();
  };
  const names = (count, nameOf) => Array.from({ length: count }, (_, n) => nameOf(n));
  const neverPushed = (count, nameOf) => look({ unpushed: [...names(count, nameOf), agent.edited] });
  const list = (item, count) => `[${`${item},`.repeat(count - 1)}${item}]`;
  const members = (count) => `{"kind":"personal","keyPolicy":"machine","maxUses":1,"memberIds":${list('1', count)}}`;
  const activeRuns = Array(500_000).fill({ roomId: 'r', agentId: 'a' });
  const longKeys = (count) =>
    JSON.stringify(Object.fromEntries(names(count, (n) => [`${n + 1e9}`.padStart(16_384, 'a'), 0])));
  const file = (data) => JSON.stringify({ name: 'a.txt', data });
  const fields = (count, value) => Object.fromEntries(Array.from({ length: count }, (_, n) => [`f${n}`, value]));
  const sample = (samplePayload) =>
    post('/automations/event-notifications/suggest-template', JSON.stringify({ samplePayload }));
  const requests = {
    'a look into a folder with 1,500 new ones in each other': neverPushed(1500, (n) => 'a/'.repeat(n + 1)),
    'a look into one whose paths have 100,000 characters': neverPushed(10, (n) => `${'a/'.repeat(49_990)}${n + 10}/`),
    'a look into one with 20,000 new folders': neverPushed(19_999, (n) => `src/new/${n}/`),
    'a look into one with 20,000 new files': neverPushed(19_999, (n) => `src/new/${n}.ts`),
    'a diff of 15 MB of empty lines': look({ diff: '\n'.repeat(15 << 20) }),
    '300 commits with ids of 100,000 characters': look({
      commits: names(300, (n) => ({
        sha: `${n}`.repeat(50_000).slice(0, 99_999),
        subject: '',
        author: '',
        relativeTime: '',
      })),
    }),
    'an edit with 15 MB of empty lines': report([
      { kind: 'tool_done', callId: 'a', name: 'Edit', detail: '', path: 'a.ts', diffPatch: '\n'.repeat(15 << 20) },
    ]),
    'a reply of 15 MB of empty lines': report([{ kind: 'assistant_final', text: `a${'\n'.repeat(15 << 20)}b` }]),
    'a command of 14 MB': report([{ kind: 'tool_start', callId: 'a', name: 'Bash', detail: 'a;'.repeat(7 << 20) }]),
    'a record with 2,000 keys of 16,384 characters': post('/rooms', longKeys(2000)),
    'that record over a socket': send(
      `40/worker,${JSON.stringify({ token })}`,
      `42/worker,["worker:ready",${longKeys(1900)}]`,
    ),
    'a handshake of 30 MB of brackets': send(`40{"token":${'['.repeat(30 << 20)}`),
    'a list of 46 MB': post('/rooms', list('{}', 15_000_000)),
    'that list where files are taken': post('/skills', list('{}', 15_000_000)),
    'a million memberIds': post('/machines/tokens', members(1_000_000)),
    '199,000 memberIds of the wrong type': post('/machines/tokens', members(199_000)),
    'a name of 40 MB': post('/rooms', JSON.stringify({ name: 'a '.repeat(20 << 20) })),
    'a file of 30 MB': post('/automations/uploads', file(`data:text/plain;base64,${'A'.repeat(40 << 20)}`)),
    'a text of 40 MB where files are taken': post('/automations/uploads', file('é"漢\n'.repeat(4_600_000))),
    'a sample event whose 5,000 fields refer to 100,000': sample({
      properties: fields(5000, { $ref: '#/$defs/all' }),
      $defs: { all: { properties: fields(100_000, 1) } },
    }),
    'a sample event with 5,000 fields under a name of 3 MB': sample({ ['a'.repeat(3 << 20)]: fields(5000, 1) }),
    '500,000 activeRuns': send(
      `40/worker,${JSON.stringify({ token })}`,
      `42/worker,${JSON.stringify(['worker:ready', { ...ready, activeRuns }])}`,
    ),
  };
  process.on('message', async ({ name }) => {
    await requests[name]();
    process.send('sent');
  });
  return Object.keys(requests);
}

process.once('message', async (order) => {
  const start = { agents, windows, attacker }[process.argv[2]];
  process.send((await start(order)) ?? 'started');
});
process.on('disconnect', () => process.exit());
