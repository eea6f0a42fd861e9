import type { RouteOptions } from 'fastify';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { z } from 'zod';
import { type StubGithub, startStubGithub } from '../../test/stub-github';
import type { Feature } from './core/app';
import { features } from './features';
import { NEW_AGENT, playAgents } from './testing/room';
import { sampleInput } from './testing/sample-input';
import { startTestServer, type TestPerson, type TestServer } from './testing/server';

// Walks whatever is registered, so a new feature is in it from its first route. Its records are made by its own
// `POST /things`, with the least that the schema takes; the tables below are for what that can't guess.

/** Routes of the API that answer without a sign-in, on purpose. */
const OPEN = [
  'POST /auth/pairing/claim',
  'GET /auth/me',
  'POST /machines/connect',
  'POST /brain/public/:orgId/documents',
];

/** Where the id in the path is no secret of a workspace, or is itself the permission. */
const FOR_EVERYBODY = [
  'POST /orgs/invites/:code/join',
  'POST /auth/invite/:code/join',
  'GET /orgs/invites/:code',
  'POST /brain/public/:orgId/documents',
];

/** Fields that a schema wants in a form of their own, by field name. */
const FIELDS: Record<string, unknown> = {
  files: [{ path: 'SKILL.md', content: 'Classified' }],
  kind: 'team',
  name: 'Classified',
  title: 'Classified',
  content: 'Classified',
  repoUrl: 'https://github.com/team/project',
  headSha: '0123abc',
};

/** What stands behind these parts of a path: real records of the team, else what `POST` to that part makes. */
const ids = new Map<string, string>();

interface Route {
  name: string;
  method: string;
  path: string;
  schema: { body?: z.ZodType; querystring?: z.ZodType };
}

const routes = new Map<string, Route>();
const pages: string[] = [];
const recorder: Feature = {
  name: 'recorder',
  migrations: [],
  register(api, _ctx, site) {
    const record = ({ method, url, schema = {} }: RouteOptions) => {
      for (const verb of [method].flat()) {
        const path = url.replace(/^\/api/, '');
        if (path === url) pages.push(`${verb} ${url}`);
        else routes.set(`${verb} ${path}`, { name: `${verb} ${path}`, method: verb, path, schema } as Route);
      }
    };
    api.addHook('onRoute', record);
    site.addHook('onRoute', record);
  },
};

let github: StubGithub;
let server: TestServer;
let owner: TestPerson;
let outsider: TestPerson;
/** The values of fields that name a record of the team. */
let theirs: Record<string, string>;
/** The outsider's own workspace and room, by the part of a path that names them. */
let own: Map<string, string>;

/** The part of a path before each of its parameters. */
const kindsIn = (path: string) => [...path.matchAll(/([^/]*)\/:\w+/g)].map(([, kind]) => kind!);
const fill = (path: string, from: Map<string, string>) =>
  path.replace(/([^/]*)\/:\w+/g, (_, kind: string) => `${kind}/${from.get(kind) ?? '1'}`);

function requestFor({ path, schema }: Route, from: Map<string, string>, fields: Record<string, string>) {
  const known = { ...FIELDS, ...fields };
  const query = schema.querystring ? sampleInput(schema.querystring, known) : {};
  const body = schema.body && sampleInput(schema.body, known);
  const url = `${fill(path, from)}?${new URLSearchParams(query as Record<string, string>)}`;
  return { url, body, namesWorkspace: ['orgId', 'org'].some((field) => field in { ...query, ...body }) };
}

async function send(who: TestPerson | null, method: string, url: string, body: unknown) {
  const response = await fetch(server.url + url, {
    method,
    redirect: 'manual',
    headers: {
      origin: server.url,
      'content-type': 'application/json',
      ...(who && { authorization: `Bearer ${who.token}` }),
    },
    body: body === undefined ? undefined : JSON.stringify(body),
  });
  return { status: response.status, text: await response.text() };
}

async function workspaceWithRoom(person: TestPerson, name: string) {
  const orgId: string = (await person.call('POST', '/orgs', { name })).body.org.id;
  return { orgId, roomId: (await person.call('POST', '/rooms', { name, orgId })).body.id as string };
}

/** A rule that has fired, with what only an agent's run would have beside it. */
async function automationWithHistory(orgId: string) {
  const actions = [{ type: 'notify', recipients: 'owner', channels: ['in_app'], title: 'Classified' }];
  const rule = {
    orgId,
    prompt: 'Classified',
    mode: 'auto',
    backend: 'cursor',
    notificationOnly: true,
    triggers: [],
    actions,
  };
  const { id } = (await owner.call('POST', '/automations', rule)).body.automation;
  const runId: string = (await owner.call('POST', `/automations/${id}/run`, {})).body.runs[0].id;
  server.ctx.db
    .prepare("INSERT INTO automation_approvals VALUES ('aapr_1', ?, 'a', 'Classified', '', 0, 0, 0, '{}')")
    .run(runId);
  return {
    automations: id,
    runs: runId,
    approvals: 'aapr_1',
    deliveries: (await owner.call('GET', `/automations/${id}/deliveries`)).body.deliveries[0].id,
    uploads: (await owner.call('POST', '/automations/uploads', { name: 'Classified', data: '' })).body.attachment.id,
  };
}

beforeAll(async () => {
  github = await startStubGithub();
  github.repositories.push({ fullName: 'team/project' });
  server = await startTestServer({ features: [recorder, ...features], config: { githubApi: github.url } });
  [owner, outsider] = [await server.person('Classified Owner'), await server.person('Outsider')];
  const other = await workspaceWithRoom(outsider, 'Other');
  own = new Map(
    Object.entries({
      orgs: other.orgId,
      integrations: other.orgId,
      brain: other.orgId,
      'ask-nuvra': other.orgId,
      rooms: other.roomId,
      auth: other.roomId,
    }),
  );

  const { orgId, roomId } = await workspaceWithRoom(owner, 'Classified');
  const { id: machineId } = await playAgents(owner, 'laptop');
  const agentId = (
    await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, label: 'Classified', machineId })
  ).body.id;
  await owner.call('POST', '/machines/tokens', { kind: 'team', orgId, keyPolicy: 'machine', maxUses: 1 });
  await owner.call('POST', '/workspace/github', { orgId, token: github.issueToken('team') });
  theirs = { orgId, org: orgId, roomId, machineId, agentId, userId: owner.id };
  const seeded = {
    orgs: orgId,
    integrations: orgId,
    brain: orgId,
    'ask-nuvra': orgId,
    public: orgId,
    rooms: roomId,
    auth: roomId,
    agents: agentId,
    ...(await automationWithHistory(orgId)),
    machines: machineId,
    members: owner.id,
    dms: owner.id,
    invite: (await owner.call('POST', `/auth/${roomId}/invite`, {})).body.code,
    tokens: (await owner.call('GET', `/machines?orgId=${orgId}`)).body.tokens[0].id,
  };
  for (const [kind, id] of Object.entries(seeded)) ids.set(kind, id);

  for (const route of routes.values()) {
    const kind = route.path.split('/').at(-1)!;
    const isCollection = [...routes.values()].some(({ path }) => path.startsWith(`${route.path}/:`));
    if (route.method !== 'POST' || !isCollection || ids.has(kind)) continue;
    const { url, body } = requestFor(route, ids, theirs);
    const { status, text } = await send(owner, 'POST', `/api${url}`, body);
    const id = status < 300 && /"(?:id|code)":"([^"]+)"/.exec(text)?.[1];
    if (id) ids.set(kind, id);
  }
  theirs.skillId = ids.get('skills')!;
});
afterAll(async () => {
  await server.close();
  github.stop();
});

test('every kind of record that a path begins with exists, so that a refusal means something', () => {
  const kinds = new Set([...routes.values()].flatMap(({ path }) => kindsIn(path).slice(0, 1)));
  expect([...kinds].filter((kind) => !ids.has(kind))).toEqual([]);
  expect(routes.size).toBeGreaterThan(100);
});

test('a stranger gets nothing from any route or page', async () => {
  const faults: string[] = [];
  for (const route of routes.values()) {
    const { url, body } = requestFor(route, ids, theirs);
    const { status, text } = await send(null, route.method, `/api${url}`, body);
    const isRefused = OPEN.includes(route.name) ? status >= 400 && status < 500 : [401, 403, 404, 405].includes(status);
    if (!isRefused || text.includes('Classified')) faults.push(`${route.name}: ${status} ${text}`);
  }
  for (const page of new Set(pages)) {
    const [method, path] = page.split(' ') as [string, string];
    // Whoever has an invite's link is meant to see what it is for.
    const url = fill(path, new Map([...ids].filter(([kind]) => kind !== 'invite')));
    const wrongTypes = { email: 1, password: [], name: {}, next: null, current: true };
    for (const body of method === 'GET' ? [undefined] : [wrongTypes, [1], 'text', null]) {
      const { status, text } = await send(null, method, url, body);
      if (status >= 500 || text.includes('Classified')) faults.push(`${page}: ${status}`);
    }
  }
  expect(faults).toEqual([]);
});

test('a member of another workspace is refused wherever a request names something of this one', async () => {
  const faults: string[] = [];
  for (const route of routes.values()) {
    if (FOR_EVERYBODY.includes(route.name) || route.name === 'POST /auth/logout') continue;
    const kinds = kindsIn(route.path);
    const direct = requestFor(route, ids, theirs);
    const tries = [{ ...direct, mustRefuse: kinds.length > 0 || direct.namesWorkspace }];
    // From inside their own workspace or room they may be answered, as when they delete what isn't there.
    const ownOrg = own.get('orgs')!;
    const smuggled = requestFor(route, new Map([...ids, ...own]), { ...theirs, orgId: ownOrg, org: ownOrg });
    const onlyOwn = kinds.length > 0 && kinds.every((kind) => own.has(kind));
    if (!onlyOwn)
      tries.push({
        ...smuggled,
        mustRefuse:
          kinds.length > 0 && route.method !== 'DELETE' && kinds.some((kind) => ids.has(kind) && !own.has(kind)),
      });
    for (const { url, body, mustRefuse } of tries) {
      // What the outsider writes must not be taken for what they found.
      const sent = body && JSON.parse(JSON.stringify(body).replaceAll('Classified', 'Harmless'));
      const { status, text } = await send(outsider, route.method, `/api${url}`, sent);
      const isFine = mustRefuse ? status === 403 || status === 404 : status !== 500;
      if (!isFine || text.includes('Classified')) faults.push(`${route.name} as ${url}: ${status} ${text}`);
    }
  }
  // A 400 means that the request never reached its check: give its field a value in FIELDS.
  expect(faults).toEqual([]);
  const { body } = await owner.call('GET', `/rooms?orgId=${theirs.orgId}`);
  expect(body).toMatchObject([{ name: 'Classified', status: 'active', seats: [{ agentLabel: 'Classified' }] }]);
});

test('a colleague is refused wherever a request names a private session that they aren’t in', async () => {
  const colleague = await server.person('Colleague');
  const { invite } = (await owner.call('POST', `/orgs/${theirs.orgId}/invites`, {})).body;
  await colleague.call('POST', `/orgs/invites/${invite.code}/join`);
  await owner.call('PATCH', `/rooms/${theirs.roomId}/visibility`, { visibility: 'private' });
  const naming = [...routes.values()].filter(({ path }) =>
    kindsIn(path).some((kind) => ids.get(kind) === theirs.roomId),
  );
  const faults: string[] = [];
  for (const route of naming) {
    const { url, body } = requestFor(route, ids, theirs);
    const { status, text } = await send(colleague, route.method, `/api${url}`, body);
    if (status !== 403 && status !== 404) faults.push(`${route.name}: ${status} ${text}`);
  }
  expect(faults).toEqual([]);
  expect(naming.length).toBeGreaterThan(50);
});
