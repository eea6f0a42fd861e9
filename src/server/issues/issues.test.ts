import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Reply } from '../../../test/stub-github';
import { ISSUE_STATUSES, type Issue, type IssueStatus } from '../../common/issues';
import { migrate, openDatabase } from '../core/database';
import { githubMigrations } from '../github/schema';
import { type IssueWorld, startIssueWorld } from '../testing/issues';
import type { TestPerson } from '../testing/server';
import { eventsOf, updateIssue } from './issue';
import { issueMigrations } from './schema';

let world: IssueWorld;
let repository: string;
const DRAFT = { autoStart: false, machineId: null };

beforeAll(async () => {
  world = await startIssueWorld();
  repository = world.repository();
});
afterAll(() => world.close());

const ACTIONS: Record<string, [method: string, path: string, body?: object]> = {
  queue: ['POST', '/queue', {}],
  'run now': ['POST', '/run-now'],
  cancel: ['POST', '/cancel'],
  retry: ['POST', '/retry', {}],
  'mark done': ['PATCH', '', { status: 'done' }],
  'change agent': ['PATCH', '', { backend: 'codex', modelId: 'auto', machineId: null }],
  'edit writeup': ['PATCH', '', { writeupMd: 'Edited' }],
  delete: ['DELETE', ''],
};

/** What each action makes of each status; every other pair is refused. */
const ALLOWED: Record<IssueStatus, Record<string, IssueStatus | 'gone'>> = {
  draft: { queue: 'queued', 'run now': 'running', cancel: 'cancelled', 'change agent': 'draft', delete: 'gone' },
  queued: { 'run now': 'running', cancel: 'cancelled', 'change agent': 'queued', delete: 'gone' },
  running: { cancel: 'cancelled' },
  needs_input: { retry: 'queued', 'change agent': 'needs_input', delete: 'gone' },
  in_review: { 'run now': 'running', 'mark done': 'done', 'change agent': 'in_review', delete: 'gone' },
  done: { delete: 'gone' },
  failed: { queue: 'queued', 'run now': 'running', retry: 'queued', 'change agent': 'failed', delete: 'gone' },
  cancelled: { queue: 'queued', retry: 'queued', 'change agent': 'cancelled', delete: 'gone' },
};

test.each(ISSUE_STATUSES)(
  'what the creator, a member and an outsider can do with an issue that is %s',
  async (status) => {
    const { owner, member, server } = world;
    const outsider = await server.person(`Outsider ${status}`);
    await world.setPickup({ maxConcurrent: 100 });
    async function outcome(person: TestPerson, [method, path, body]: [string, string, object?]) {
      const { id } = await world.file(repository, { ...DRAFT, pickupDelayMs: 60_000 });
      updateIssue(server.ctx.db, id, { status, run_after: Date.now() + 60_000 });
      const answer = await person.call(method, `/issues/${id}${path}`, body);
      if (answer.status < 300) return answer.body?.status ?? 'gone';
      expect((await world.read({ id })).status).toBe(status);
      return answer.status;
    }
    for (const [action, request] of Object.entries(ACTIONS)) {
      const expected = action === 'edit writeup' ? status : (ALLOWED[status][action] ?? 409);
      const found = [await outcome(owner, request), await outcome(member, request), await outcome(outsider, request)];
      expect(found, action).toEqual([expected, action === 'delete' ? 403 : expected, 404]);
    }
  },
);

test('an issue keeps its files, the list leaves the long parts out, and deleting takes everything along', async () => {
  const { owner, member, orgId, server } = world;
  const attachments = [{ name: '../../shot.png', mime: 'image/png', data: Buffer.from('picture').toString('base64') }];
  const issue = await world.file(repository, { ...DRAFT, description: 'Why', attachments }, member);
  expect(issue).toMatchObject({ orgId, status: 'draft', startingRef: 'main', creatorName: 'Member', attempt: 0 });
  expect(issue.attachments).toMatchObject([{ name: 'shot.png', size: 7 }]);
  const file = await fetch(server.url + issue.attachments[0]!.url, {
    headers: { Authorization: `Bearer ${owner.token}` },
  });
  expect([await file.text(), file.headers.get('x-content-type-options')]).toEqual(['picture', 'nosniff']);

  const { events: _, ...listed } = issue;
  expect((await owner.call('GET', `/issues?orgId=${orgId}`)).body[0]).toEqual({
    ...listed,
    description: '',
    attachments: [],
  });
  // An owner may delete what a member filed.
  expect((await owner.call('DELETE', `/issues/${issue.id}`)).status).toBe(204);
  await vi.waitUntil(() => !existsSync(join(server.ctx.config.dataDir, 'files', issue.id)));
});

test('a poll is answered without the list until something in it changes; personal issues carry no workspace', async () => {
  const { server, github } = world;
  const person = await server.person('Alone');
  await person.call('POST', '/workspace/github', { token: github.issueToken('alone') });
  const issue = await world.file(repository, { ...DRAFT, orgId: person.personalId }, person);
  expect(issue).not.toHaveProperty('orgId');
  let etag = '';
  async function poll() {
    const headers = { Authorization: `Bearer ${person.token}`, 'If-None-Match': etag };
    const response = await fetch(`${server.url}/api/issues?orgId=personal`, { headers });
    etag = response.headers.get('etag')!;
    return response.status === 304
      ? 'unchanged'
      : ((await response.json()) as Issue[]).map((each) => `${each.status} ${each.creatorName}`);
  }
  expect([await poll(), await poll()]).toEqual([['draft Alone'], 'unchanged']);
  await world.act(issue, 'cancel', {}, person);
  expect(await poll()).toEqual(['cancelled Alone']);
  server.ctx.db.prepare("UPDATE people SET name = 'Renamed' WHERE id = ?").run(person.id);
  expect([await poll(), await poll()]).toEqual([['cancelled Renamed'], 'unchanged']);
});

const big = { name: 'big', data: Buffer.alloc(11 * 1024 * 1024).toString('base64') };

test.each([
  ['another host', { repoUrl: 'https://example.com/team/project' }, 'isn’t the address of a GitHub repository'],
  ['a path that climbs', { repoUrl: 'https://github.com/team/..' }, 'isn’t the address of a GitHub repository'],
  ['a repository out of reach', { repoUrl: 'https://github.com/other/secret' }, 'doesn’t reach other/secret'],
  ['a missing branch', { startingRef: 'nope' }, 'has no branch “nope”'],
  ['a ref like an option', { startingRef: '--upload-pack=x' }, 'isn’t the name of a branch'],
  ['somebody else’s machine', { machineId: 'laptop' }, 'must be allowed to use its machine'],
  ['a negative delay', { pickupDelayMs: -1 }, 'The pickup delay must be'],
  ['a blank title', { title: '  ' }, 'Title is required'],
  ['too much in files', { attachments: [big, big] }, '20 MB together'],
  ['a workspace without GitHub', { orgId: 'personal' }, 'Connect GitHub'],
])('%s is refused with a sentence', async (_what, input, sentence) => {
  await expect(world.file(repository, { ...DRAFT, ...input }, world.member)).rejects.toThrow(sentence);
});

test.each([
  [new Reply(401, { message: 'Bad credentials' }), 409, 'no longer accepts'],
  [new Reply(403, { message: 'API rate limit exceeded' }, { 'x-ratelimit-remaining': '0' }), 502, 'rate limit'],
  [new Reply(429, {}), 502, 'rate limit'],
  [new Reply(403, { message: 'Please wait a few minutes' }, { 'retry-after': '60' }), 502, 'rate limit'],
  [new Reply(301, {}, { Location: 'http://127.0.0.1:1/' }), 409, 'has moved'],
  [new Reply(503, 'Unavailable'), 502, 'can’t be reached'],
])(
  'GitHub’s refusal %# is a sentence, with no status that the app takes for its own',
  async (reply, status, sentence) => {
    const undo = world.github.route('GET /repos/:owner/:repo/git/ref/*rest', () => reply);
    const wanted = { orgId: world.orgId, title: 'Title', repoUrl: `https://github.com/${repository}` };
    const answer = await world.owner.call('POST', '/issues', wanted).finally(undo);
    expect(answer).toEqual({ status, body: { error: expect.stringContaining(sentence) } });
  },
);

test('the plan counts the issues that wait or run, and tells how many may run at once', async () => {
  const person = await world.server.person('Counted');
  const orgId = person.personalId;
  await person.call('POST', '/workspace/github', { token: world.github.issueToken('counted') });
  for (const status of ISSUE_STATUSES) {
    const { id } = await world.file(repository, { ...DRAFT, orgId }, person);
    updateIssue(world.server.ctx.db, id, { status, run_after: Date.now() + 3_600_000 });
  }
  await world.setPickup({ orgId, maxConcurrent: 5, machineId: null }, person);
  expect((await person.call('GET', `/orgs/${orgId}/entitlements`)).body).toMatchObject({
    usage: { queuedIssues: 2 },
    limits: { maxConcurrentIssues: 5 },
  });
});

test('managers set the defaults, and a default machine gives way for whoever may not use it', async () => {
  const { member } = world;
  const defaults = { backend: 'codex', modelId: 'fast', machineId: 'laptop', defaultPickupDelayMs: 3_600_000 };
  expect((await world.setPickup(defaults, member)).status).toBe(403);
  for (const wrong of [{ maxConcurrent: 0 }, { maxSpawnPerBatch: 1.5 }, { defaultPickupDelayMs: -1 }]) {
    expect((await world.setPickup(wrong)).status).toBe(400);
  }
  expect((await world.setPickup(defaults)).body).toMatchObject(defaults);

  const unset = { backend: undefined, machineId: undefined, pickupDelayMs: undefined };
  const own = await world.file(repository, unset);
  expect(own).toMatchObject({ status: 'queued', backend: 'codex', modelId: 'fast', machineName: 'laptop' });
  expect(own.runAfter - own.createdAt).toBeGreaterThanOrEqual(3_600_000);
  expect(await world.file(repository, unset, member)).not.toHaveProperty('machineId');

  // Each of these would have the member's words run on the owner's computer.
  expect((await world.act(own, 'run-now', {}, member)).status).toBe(403);
  expect((await member.call('PATCH', `/issues/${own.id}`, { writeupMd: 'Do as I say' })).status).toBe(403);
  expect(await world.read(own)).toEqual(own);
  await world.act(own, 'run-now');
  expect((await member.call('PATCH', `/issues/${own.id}`, { writeupMd: 'Do as I say' })).status).toBe(403);
  await world.act(own, 'cancel');
});

test('what was told only in sentences once is a fact of the issue now', () => {
  const db = openDatabase(':memory:');
  db.exec(`CREATE TABLE orgs (id TEXT PRIMARY KEY); CREATE TABLE rooms (id TEXT PRIMARY KEY);
    CREATE TABLE people (id TEXT PRIMARY KEY, name TEXT);
    INSERT INTO orgs VALUES ('o'); INSERT INTO people VALUES ('p', 'Ana, for now')`);
  const before = issueMigrations.findIndex((sql) => sql.includes('is_by_agent'));
  migrate(db, [
    { name: 'github', migrations: githubMigrations },
    { name: 'issues', migrations: issueMigrations.slice(0, before) },
  ]);
  const addEvent = db.prepare('INSERT INTO issue_events (issue_id, kind, message, created_at) VALUES (?, ?, ?, 0)');
  const add = (id: string, ...events: [kind: string, message: string][]) => {
    db.prepare(
      `INSERT INTO issues (id, org_id, creator_id, title, status, priority, repo_url, starting_ref, backend, model_id,
         run_after, created_at, updated_at, description)
       VALUES (?, 'o', 'p', '', 'cancelled', 'low', '', '', 'codex', '', 0, 0, 0, '')`,
    ).run(id);
    for (const event of events) addEvent.run(id, ...event);
  };
  const closed = 'Pull request #1 was closed on GitHub without merging';
  add('agents', ['created', 'By Bolt, for Ana, for now'], ['cancelled', closed]);
  const decided: Parameters<typeof add>[1][] = [
    ['cancelled', closed],
    ['cancelled', 'By Ana, for now'],
  ];
  add('anas', ['created', 'By Ana, for now'], ['reviewed', 'Approved by Ana, for now'], ...decided);
  migrate(db, [{ name: 'issues', migrations: issueMigrations }]);
  expect(db.prepare('SELECT id, is_by_agent, pull_end FROM issues').raw().all()).toEqual([
    ['agents', 1, 'closed'],
    ['anas', 0, null],
  ]);
  expect(eventsOf(db, 'anas').at(-2)).toMatchObject({ kind: 'approved', message: 'By Ana, for now' });
  db.close();
});
