import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { OLD_WORK_AT, writeOldWork } from '../../test/old-data';
import { createStandInHome, type StandInHome } from '../../test/stand-in-home';
import type { ActiveRun } from '../common/worker';
import { issueToken } from './accounts/tokens';
import { openDatabase } from './core/database';
import { runPatience } from './runs/watch-runs';
import { askEvents } from './testing/ask-events';
import { allRows, type Rows } from './testing/every-table';
import { enter, playAgents } from './testing/room';
import { clientOf, startTestServer, type TestPerson, type TestServer } from './testing/server';

/** The owner's. */
const MACHINE = 'e1f8d1ac3ad0b858';

let home: StandInHome;
let server: TestServer;
let written: Rows;
let owner: TestPerson;
let orgId: string;

beforeEach(async () => {
  home = createStandInHome();
  writeOldWork(home.path);
  const dataDir = join(home.path, 'server');
  const db = openDatabase(join(dataDir, 'server.db'));
  written = allRows(db);
  db.close();
  vi.setSystemTime(OLD_WORK_AT + 60_000);
  server = await startTestServer({ config: { dataDir, githubApi: 'http://127.0.0.1:9' } });
  owner = signIn('owner');
  orgId = written.orgs!.find(({ name }) => name === 'Acme')!.id as string;
});
afterEach(async () => {
  await server?.close();
  home.remove();
});

function signIn(name: string): TestPerson {
  const id = written.people!.find(({ email }) => email === `${name}@example.com`)!.id as string;
  const token = issueToken(server.ctx.db, id);
  return { ...clientOf(server.url, token, []), token } as TestPerson;
}

const roomNamed = (name: string) => written.rooms!.find((room) => room.name === name)!.id as string;
const idOf = (label: string) => written.seats!.find((seat) => seat.label === label)!.id as string;

/** Each record as one line of these fields. */
const lines = (records: object[], ...fields: string[]) =>
  records.map((record) => fields.map((field) => record[field as keyof typeof record]).join(': '));

test('people find all that they had, and nothing that was somebody else’s', async () => {
  const now = allRows(server.ctx.db);
  for (const [table, rows] of Object.entries(written)) {
    expect.soft(now[table]?.length, table).toBeGreaterThanOrEqual(rows.length);
  }
  expect(server.ctx.db.pragma('foreign_key_check')).toEqual([]);

  const get = async (path: string) => (await owner.call('GET', path)).body;
  const issues = await get(`/issues?orgId=${orgId}`);
  expect(lines(issues, 'title', 'status')).toEqual([
    'Move the logs: running',
    'Tomorrow will do: queued',
    'Done by hand: draft',
    'Never mind: cancelled',
    'Broken address: failed',
    'Retry failed payouts: in_review',
    'Show the fee on the receipt: draft',
    'Round refunds to cents: draft',
  ]);
  expect(await get(`/issues/${issues[5].id}`)).toMatchObject({
    prUrl: 'https://github.com/acme/payouts/pull/1',
    writeupMd: 'Failed payouts are tried again, **three times** at most.',
  });
  const swarms = await get(`/swarms?orgId=${orgId}`);
  expect(lines(swarms, 'status', 'cyclesDone', 'spentUsd')).toEqual(['planning: 0: 0', 'draft: 12: 0.24']);
  const { agents, tasks, hypotheses, posts } = await get(`/swarms/${swarms[1].id}`);
  expect([agents, tasks, hypotheses, posts].map(({ length }) => length)).toEqual([7, 5, 4, 8]);
  const { automations } = await get(`/automations?orgId=${orgId}`);
  expect(automations).toMatchObject([
    { automation: { name: 'All tickets' }, runs: [{ status: 'queued' }] },
    { automation: { name: 'Weekly report' }, runs: [{ status: 'completed' }] },
    { runs: [{ status: 'awaiting_approval' }], approvals: [{ toolName: 'linear__delete_issue' }], openDrafts: 1 },
  ]);
  expect(lines((await get(`/docs?orgId=${orgId}`)).docs, 'title')).toEqual(['Payout runbook', 'Notes on retries']);
  expect(lines((await get(`/brain/${orgId}/memories`)).memories, 'title')).toContain('Banks rest on Sundays');
  const [linear] = (await get(`/integrations/${orgId}/connections`)).personal;
  expect(linear).toMatchObject({ health: 'healthy', tools: [{}, {}, {}] });
  expect(linear).not.toHaveProperty('refusal');

  const [{ id: threadId }] = written.ask_threads as [{ id: string }];
  for (const asked of [{ question: 'What did we decide about pricing?' }, { question: 'and why?', threadId }]) {
    const answer: object[] = [];
    for await (const event of askEvents(server.url, owner, orgId, asked)) answer.push(event);
    expect(JSON.stringify(answer)).toContain('12 euros');
  }

  expect((await enter(owner, roomNamed('Salaries'))).kicked).toBeTruthy();
  const designer = signIn('designer');
  expect((await enter(designer, roomNamed('Salaries'))).chat()).toEqual([expect.stringContaining('plenty')]);
  expect((await enter(designer, roomNamed('Diary'))).kicked).toBeTruthy();
});

test('what was under way begins anew or says that it has ended, where its machine was quit too', async () => {
  runPatience(server.ctx).missingMs = -1;
  const windows = await Promise.all(['Exports', 'Counting'].map((name) => enter(owner, roomNamed(name))));
  expect(windows.map(({ approvals }) => approvals)).toEqual([[], []]);
  const machine = await playAgents(owner, MACHINE, {
    answers: { 'worker:prepare-repo': ({ dir }: { dir: string }) => ({ path: `/work/${dir}` }) },
  });
  const stopped = expect.stringMatching(/^error: Nuvra on .* was restarted/);
  await vi.waitFor(() =>
    expect(windows.map(({ statuses }, index) => statuses[idOf(['Cleaner', 'Counter'][index]!)])).toEqual([
      stopped,
      stopped,
    ]),
  );
  // One of them was still queued.
  const begun = written.jobs!.filter(({ ended_at, not_before }) => !ended_at && Number(not_before) < OLD_WORK_AT);
  await vi.waitFor(() =>
    expect(machine.prompts.map(({ roomId }) => roomId).toSorted()).toEqual(
      begun.map(({ owner_id }) => owner_id).toSorted(),
    ),
  );
  const next = machine.nextPrompt();
  windows[1]!.socket.emit('plove-message', idOf('Counter'), 'Go on', null);
  expect(await next).toMatchObject({ prompt: expect.stringContaining('Go on') });
});

test('what was under way goes on, where its machine went on', async () => {
  const window = await enter(owner, roomNamed('Counting'));
  const runs = written.runs!.filter(({ ended_at }) => !ended_at);
  const activeRuns = runs.map(({ id, room_id, agent_id }) => ({ runId: id, roomId: room_id, agentId: agent_id }));
  const machine = await playAgents(owner, MACHINE, { activeRuns: activeRuns as unknown as ActiveRun[] });
  for (const run of activeRuns) {
    machine.say(run as never, { kind: 'assistant_final', text: 'Counted to the end.' }, { kind: 'done', result: '' });
  }
  await vi.waitFor(() => expect(window.statuses[idOf('Counter')]).toBe('idle'));
  expect(window.chat().at(-1)).toBe('Counted to the end.');
  expect(machine.aborts).toEqual([]);
});
