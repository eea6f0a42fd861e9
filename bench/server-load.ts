/*
 * Fills a test server with people and rooms, then measures two costs: how late deltas arrive while
 * many windows poll, and how long single requests hold the event loop. The clients run in forked
 * child processes and answer over their message channel, so their own work doesn't count as delay
 * of the loop watched here. Both measurements reuse the rooms and tokens made by the filling,
 * which therefore comes first.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as delay } from 'node:timers/promises';
import { EMPTY_GIT } from '../src/server/testing/empty-git';
import type * as TestRooms from '../src/server/testing/room';
import type * as TestServers from '../src/server/testing/server';
import type { TestPerson, TestServer } from '../src/server/testing/server';
import { workerReady } from '../src/server/testing/worker-ready';
import { openServerModules } from './load/server-modules';

/**
 * With 2000 rooms, each person owns 10 and opens 40 of somebody else's, so everybody is in 50.
 */
const PEOPLE = 200;
/**
 * Rooms are added in batches of 20, so this has to stay a multiple of 20.
 */
const ROOMS = 2000;
/**
 * The last 1500 are archived, which leaves rooms 0 to 499 active.
 */
const ARCHIVED = 1500;
/**
 * Taken from the front of the list. While this is at most 200 and below the 500 active rooms, each
 * run has its own owner and none is in an archived room.
 */
const RUNS = 50;
const MEASURE_MS = 12_000;
const MAX_TIMES_LATER = 3;
const MAX_HELD_MS = 1000;
/** Looks are many, and people make them without knowing. */
const MAX_LOOK_MS = 100;

/**
 * The import is for types alone. The values come through `load`, which the caller opens and
 * closes.
 */
type Helpers = typeof TestRooms;

/** What a full server, and one hostile request, cost everybody else. */
export async function run() {
  const { load, close } = await openServerModules();
  const { startTestServer } = await load<typeof TestServers>('testing/server');
  const helpers = await load<typeof TestRooms>('testing/room');
  const server = await startTestServer();
  try {
    const team = await fillTeam(server, helpers);
    // Comes before the hostile requests, because those first add 40,000 messages to the room of
    // the first run, which is also measured here.
    const [quiet, polled] = await deltaDelays(server, team);
    return [
      {
        name: `a delta with ${PEOPLE} polling windows, against without (95th percentile)`,
        value: `${(polled / quiet).toFixed(2)} times (${polled.toFixed(0)} ms, ${quiet.toFixed(0)} ms)`,
        limit: `${MAX_TIMES_LATER} times`,
        ok: polled <= quiet * MAX_TIMES_LATER,
      },
      ...(await hostileRequests(server, team.people[0]!, team.runs[0]!)),
    ];
  } finally {
    // The server goes first, since it runs on modules that `close` belongs to.
    await server.close();
    await close();
  }
}

/** Every room has an agent and five people. */
async function fillTeam(server: TestServer, { playAgents, NEW_AGENT }: Helpers) {
  const people = await Promise.all(Array.from({ length: PEOPLE }, (_, n) => server.person(`Person ${n}`)));
  const orgId: string = (await people[0]!.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const { code } = (await people[0]!.call('POST', `/orgs/${orgId}/invites`, {})).body.invite;
  for (const person of people) await person.call('POST', `/orgs/invites/${code}/join`);
  // Machine n belongs to person n, so one index finds both the owner and the machine in `addRoom`.
  const machines = await Promise.all(people.map((person, n) => playAgents(person, `laptop-${n}`)));
  const addRoom = async (n: number) => {
    const [owner, machineId] = [people[n % PEOPLE]!, machines[n % PEOPLE]!.id];
    const roomId: string = (await owner.call('POST', '/rooms', { name: `Session ${n}`, orgId })).body.id;
    const agentId: string = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId })).body.id;
    // The modulo wraps around: room 198 belongs to person 198 and is opened by 199, 0, 1 and 2.
    for (let other = 1; other < 5; other++) await people[(n + other) % PEOPLE]!.call('POST', `/rooms/${roomId}/open`);
    if (n >= ROOMS - ARCHIVED) await owner.call('POST', `/rooms/${roomId}/archive`);
    return { token: owner.token, roomId, agentId, ready: workerReady(machineId) };
  };
  const rooms = [];
  // Twenty at a time. `Promise.all` keeps the order, so `rooms[n]` is room n.
  for (let first = 0; first < ROOMS; first += 20) {
    rooms.push(...(await Promise.all(Array.from({ length: 20 }, (_, n) => addRoom(first + n)))));
  }
  for (const { socket } of machines) socket.disconnect();
  return { people, orgId, runs: rooms.slice(0, RUNS) };
}

/**
 * Without the empty `execArgv`, a child would inherit the Node flags of this process.
 */
const start = (kind: string) => fork(new URL('./load/clients.mjs', import.meta.url), [kind], { execArgv: [] });

/**
 * Takes the next message as the answer, whatever it says, so a child may have one question open at
 * a time.
 */
async function ask<T>(child: ChildProcess, message: object): Promise<T> {
  child.send(message);
  return (await once(child, 'message'))[0];
}

/** From the worker to a window, without the polling windows and with them. */
async function deltaDelays(server: TestServer, { people, orgId, runs }: Awaited<ReturnType<typeof fillTeam>>) {
  const [agents, windows] = [start('agents'), start('windows')];
  // The first answer is thrown away, so that what counts is what the agents report after the wait.
  async function measure(): Promise<number> {
    await ask(agents, {});
    await delay(MEASURE_MS);
    const delays = (await ask<number[]>(agents, {})).sort((a, b) => a - b);
    // Of 1000 sorted delays this is the one at index 950. There has to be at least one.
    return delays[Math.floor(delays.length * 0.95)]!;
  }
  // Somebody's activity moves a room up every second, so that no window gets away with a 304.
  const touch = server.ctx.db.prepare('UPDATE rooms SET active_at = ? WHERE id = ?');
  let turn = 0;
  const activity = setInterval(() => touch.run(Date.now(), runs[turn++ % RUNS]!.roomId), 1000);
  try {
    // The quiet measurement must end before the windows start. The activity runs through both, so
    // it weighs on them alike.
    await ask(agents, { url: server.url, runs });
    const quiet = await measure();
    await ask(windows, { url: server.url, orgId, tokens: people.map(({ token }) => token) });
    return [quiet, await measure()] as const;
  } finally {
    clearInterval(activity);
    agents.kill();
    windows.kill();
  }
}

/** What an agent has done in its folder: the most runs that one look asks for, each with many edits. */
function addEdits({ ctx: { db } }: TestServer, { roomId, agentId }: { roomId: string; agentId: string }): void {
  const count = (most: number) =>
    `(WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${most}) SELECT i FROM n)`;
  const [folder] = db.prepare<[string], string>('SELECT repo_path FROM seats WHERE id = ?').pluck().all(agentId);
  db.prepare(
    `INSERT INTO runs (id, origin, room_id, agent_id, org_id, machine_id, backend, model_id, mode, folder, session_id,
       prompt, state, started_at, ended_at)
     SELECT 'edits-' || i, 'room', s.room_id, s.id, r.org_id, s.machine_id, s.backend, 'auto', 'agent', @folder, '', '',
       'done', i, i FROM ${count(200)}, seats s JOIN rooms r ON r.id = s.room_id WHERE s.id = @agentId`,
  ).run({ agentId, folder });
  // 200 runs with 200 edits each. Edit 7 of run 3 gets the id `3-7`, the time 3007 and the path
  // `/src/7.ts`. Edits stay below 1000, so the times of two runs never overlap.
  db.prepare(
    `INSERT INTO messages (id, room_id, agent_id, ts, run_id, path, streaming, body)
     SELECT run.i || '-' || edit.i, @roomId, @agentId, 1000 * run.i + edit.i, 'edits-' || run.i,
       @folder || '/src/' || edit.i || '.ts', 0, '{"toolName":"Edit","status":"done"}'
     FROM ${count(200)} run, ${count(200)} edit`,
  ).run({ roomId, agentId, folder });
}

async function hostileRequests(
  server: TestServer,
  { token }: TestPerson,
  agent: { roomId: string; agentId: string; ready: object },
) {
  const attacker = start('attacker');
  addEdits(server, agent);
  const order = {
    url: server.url,
    token,
    ready: workerReady('busy'),
    agent: { ...agent, git: EMPTY_GIT, edited: 'src/200.ts' },
  };
  // The first question hands over the order and brings back the names; each later one carries a
  // name and is awaited before the next.
  const names = await ask<string[]>(attacker, order);
  const rows = [];
  for (const name of names) {
    // A new monitor for each request, so that its maximum holds nothing of the one before.
    const loop = monitorEventLoopDelay();
    loop.enable();
    await delay(50);
    await ask(attacker, { name });
    // A held loop shows only when the monitor's late timer fires at last, so it needs a moment
    // after the answer too.
    await delay(50);
    loop.disable();
    // The monitor counts in nanoseconds: 120,000,000 are 120 ms.
    const held = loop.max / 1e6;
    const limit = name.startsWith('a look') ? MAX_LOOK_MS : MAX_HELD_MS;
    rows.push({
      name: `the loop is held by ${name}`,
      value: `${held.toFixed(0)} ms`,
      limit: `${limit} ms`,
      ok: held <= limit,
    });
  }
  attacker.kill();
  return rows;
}
