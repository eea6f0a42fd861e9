import { readdirSync, rmSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Endpoints } from '../src/common/api/endpoint';
import { askEvents } from '../src/server/testing/ask-events';
import { sampleInput } from '../src/server/testing/sample-input';
import { atWork } from './load/at-work';
import { type GrownTeam, growTeam } from './load/grown-team';
import { type Client, call, connect, openSession, playMachine, playRun } from './load/played-session';
import { type Held, type ServerProcess, startServerProcess } from './load/server-process';

const SIZE = {
  people: 80,
  workspaces: 1,
  sessions: 2500,
  runs: 10,
  memories: 25_000,
  output: 400,
  issues: 2000,
  automationRuns: 5000,
};
const MAX_HELD_MS = 200;
const MAX_LATE_MS = 100;
const SETTLE_MS = 30;
/** For what the server does by itself behind a change. */
const AFTERMATH_MS = 1000;

const QUESTIONS = [
  'Why was the export slow?',
  'What did we decide to ship on Tuesday?',
  'Who worked on the report?',
  'What happened last week?',
  'What needs me?',
  'Do we use w1x or w2x for the payouts?',
  'What did Person3 do this month?',
];

interface Figure {
  name: string;
  value: string;
  limit?: string;
  ok?: boolean;
}

/** What everybody else waits for one person's request, or for the server's own work, in a workspace of three years. */
export async function run(): Promise<Figure[]> {
  const team = await growTeam(SIZE);
  const server = await startServerProcess(team.dataDir);
  try {
    const held = await heldBy(server, team);
    const [reads, others] = [true, false].map((isRead) =>
      held.filter(({ name }) => name.startsWith('GET ') === isRead),
    );
    const slowest = reads!.toSorted((a, b) => b.heldMs - a.heldMs);
    const shown = slowest.filter(({ heldMs }, index) => index === 0 || heldMs > MAX_HELD_MS);
    return [
      ...[...shown, ...others!].map(figureOf),
      // The last of them has been removed by now.
      ...(await loadFigures(server, { ...team, people: team.people.slice(0, -1) })),
      figureOf(await deletion(server, team)),
    ];
  } finally {
    await server.stop();
    rmSync(team.dataDir, { recursive: true, force: true });
  }
}

export interface Measured extends Held {
  name: string;
  tookMs: number;
}

function figureOf({ name, heldMs, slowest }: Measured): Figure {
  const ok = heldMs <= MAX_HELD_MS;
  const why = ` (${slowest.ms.toFixed(0)} ms of it for ${slowest.sql.replace(/\s+/g, ' ').slice(0, 200)})`;
  return { name: `held by ${name}`, value: `${heldMs.toFixed(0)} ms${ok ? '' : why}`, limit: `${MAX_HELD_MS} ms`, ok };
}

async function measure(server: ServerProcess, name: string, work: () => unknown, settleMs = SETTLE_MS) {
  await server.held();
  const start = performance.now();
  await work();
  const tookMs = performance.now() - start;
  await sleep(settleMs);
  return { name, tookMs, ...(await server.held()) };
}

/** The requests that read, with the records of the team in their paths. */
async function readsOf({ orgIds, session, automationId, issueId, machineId }: GrownTeam, memoryId: string) {
  const [orgId] = orgIds as [string];
  const ids: Record<string, string> = {
    ...Object.fromEntries(['orgs', 'brain', 'ask-nuvra', 'integrations'].map((kind) => [kind, orgId])),
    rooms: session.id,
    auth: session.id,
    agents: session.agentId,
    automations: automationId,
    issues: issueId,
    machines: machineId,
    memories: memoryId,
  };
  const folder = new URL('../src/common/api/', import.meta.url);
  const files = readdirSync(folder).filter((file) => !file.includes('.test.'));
  const tables = await Promise.all(files.map((file) => import(new URL(file, folder).href)));
  const endpoints = Object.assign({}, ...tables.flatMap((table) => Object.values(table))) as Endpoints;
  return Object.entries(endpoints).flatMap(([route, { waits, query }]) => {
    const kinds = [...route.matchAll(/([^/]*)\/:\w+/g)].map(([, kind]) => kind!);
    if (!route.startsWith('GET /') || !kinds.every((kind) => kind in ids)) return [];
    // Others answer for those, but for the search for memories like one.
    if (waits && !route.endsWith('/similar')) return [];
    const path = route.slice('GET '.length).replace(/([^/]*)\/:\w+/g, (_, kind: string) => `${kind}/${ids[kind]}`);
    const known = query ? sampleInput(query, { orgId, agentId: session.agentId }) : {};
    return [{ route, path: `${path}?${new URLSearchParams(known as Record<string, string>)}` }];
  });
}

export async function heldBy(server: ServerProcess, team: GrownTeam): Promise<Measured[]> {
  const { people, orgIds, session } = team;
  const { url } = server;
  const [orgId] = orgIds as [string];
  const [owner, member, other] = people as [Client, Client, Client];
  const all: Measured[] = [];
  const add = async (...what: [name: string, work: () => unknown, settleMs?: number]) =>
    void all.push(await measure(server, ...what));
  const get = (path: string) => async () => {
    const response = await fetch(`${url}/api${path}`, { headers: { authorization: `Bearer ${member.token}` } });
    await response.arrayBuffer();
    if (response.status >= 500) throw new Error(`${path}: ${response.status}`);
  };

  await add('the first seconds after the start', () => sleep(2 * AFTERMATH_MS));
  const { memories } = await call(member, url, 'GET', `/brain/${orgId}/memories?limit=1`);
  for (const { route, path } of await readsOf(team, memories[0].id)) await add(route, get(path));
  for (const question of QUESTIONS) {
    await add(`Ardix, asked “${question}”`, async () => {
      for await (const _ of askEvents(url, member, orgId, { question }));
    });
  }

  const machine = await playMachine(member, url, team.machineId);
  const windows = await Promise.all(
    people.flatMap((person) => [
      connect(person, url, { workspace: orgId }),
      connect(person, url, { roomId: session.id }),
    ]),
  );
  const room = await openSession(member, url, orgId, machine, 'Another report');
  for (let n = 0; n < 3; n++) {
    const texts = { request: `Change the export of w${n}x`, output: 'text', reply: `It now has w${n}x and w9x.` };
    await add('a run and what is learned from it', () => playRun(room, machine, texts, n), AFTERMATH_MS);
  }
  await add('a post', () => room.socket.emit('space-message', 'We ship on Friday.', { space: {} }), AFTERMATH_MS / 4);
  const memory = { scope: 'shared', kind: 'note', title: 'Report', content: 'The report is sent on Mondays.' };
  const change = (who: Client, method: string, path: string, body = {}) => call(who, url, method, path, body);
  let id = '';
  await add('a proposal', async () => {
    id = (await change(other, 'POST', `/brain/${orgId}/memories`, memory)).memory.id;
  });
  await add('a proposal that is opened', get(`/brain/${orgId}/memories/${id}/similar`));
  await add('a proposal that is accepted', () => change(owner, 'POST', `/brain/${orgId}/memories/${id}/accept`));
  await add('a memory that is archived', () => change(owner, 'POST', `/brain/${orgId}/memories/${id}/archive`));
  await add('a session that is archived', () => change(member, 'POST', `/rooms/${room.id}/archive`));
  await add('a member who is removed', () => change(owner, 'DELETE', `/orgs/${orgId}/members/${people.at(-1)!.id}`));
  for (const socket of [...windows, machine.socket, room.socket]) socket.disconnect();
  return all;
}

export async function loadFigures(server: ServerProcess, team: GrownTeam): Promise<Figure[]> {
  const doubled = await atWork(server, team, 2);
  const fourfold = await atWork(server, team, 4);
  const percent = (share: number) => `${(100 * share).toFixed(0)} %`;
  return [
    {
      name: 'how late text is with 160 people, 400 windows and 80 agents at work',
      value: `${doubled.lateMs.toFixed(0)} ms, with the thread ${percent(doubled.busy)} busy`,
      limit: `${MAX_LATE_MS} ms`,
      ok: doubled.lateMs <= MAX_LATE_MS,
    },
    {
      name: 'how busy the thread is with 320 people, 800 windows and 160 agents',
      value: `${percent(fourfold.busy)}, with text ${fourfold.lateMs.toFixed(0)} ms late`,
      limit: '99 %',
      ok: fourfold.busy <= 0.99,
    },
  ];
}

/** It goes bit by bit, so what it holds is measured also for some time behind the answer. */
export async function deletion(server: ServerProcess, { people, orgIds }: GrownTeam): Promise<Measured> {
  const [owner, path] = [people[0]!, `/orgs/${orgIds[0]}`];
  const { org } = await call(owner, server.url, 'GET', path);
  const remove = () => call(owner, server.url, 'DELETE', path, { confirm: org.name });
  return measure(server, 'a workspace that is deleted', remove, 5 * AFTERMATH_MS);
}
