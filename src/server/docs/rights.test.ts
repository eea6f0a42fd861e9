import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { Doc } from '../../common/docs';
import type { ToolCaller } from '../agent-tools/tools';
import { Failure } from '../core/failure';
import { messagesBefore } from '../runs/messages';
import type { RunRow } from '../runs/run';
import type { AgentText } from '../runs/voices';
import { enter } from '../testing/room';
import { PASSWORD, startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { docAuthors, docTools } from './tools';

const READERS = ['owner', 'editor', 'viewer', 'guest', 'member', 'admin', 'left', 'stranger'] as const;
type Reader = (typeof READERS)[number];

/**
 * What each of the readers may do: Manage and edit, Read, read by its Link alone, or nothing. Editor, viewer and the
 * guest from outside the team are in the private room; member and admin are not; "left" was an editor there.
 */
const TABLE = [
  { inRoom: true, by: 'owner', visibility: 'room', rights: 'MMRM----' },
  { inRoom: true, by: 'owner', visibility: 'workspace', rights: 'MMRMRR--' },
  { inRoom: true, by: 'owner', visibility: 'public', rights: 'MMRMLLLL' },
  { inRoom: true, by: 'left', visibility: 'room', rights: 'MMRM----' },
  { inRoom: false, by: 'editor', visibility: 'private', rights: '-M------' },
  { inRoom: false, by: 'editor', visibility: 'workspace', rights: 'RMR-RR--' },
  { inRoom: false, by: 'editor', visibility: 'public', rights: 'LMLLLLLL' },
  { inRoom: false, by: 'left', visibility: 'private', rights: '--------' },
  { inRoom: false, by: 'left', visibility: 'workspace', rights: 'MRR-RM--' },
] as const;
const IN_ROOM: Reader[] = ['owner', 'editor', 'viewer', 'guest'];
const IN_TEAM: Reader[] = ['owner', 'editor', 'viewer', 'member', 'admin'];

let server: TestServer;
let orgId: string;
let roomId: string;
const people = {} as Record<Reader, TestPerson>;
const cookies = {} as Record<Reader, string>;
/** For each row its doc, the picture that its text names, and one that only its first version named. */
const made: { id: string; shown: string; dropped: string }[] = [];

async function upload(): Promise<string> {
  const file = { name: 'a.png', mime: 'image/png', data: 'data:image/png;base64,AAAA' };
  return (await people.owner.call('POST', `/rooms/${roomId}/uploads`, file)).body.attachment.id;
}
const uploadPath = (fileId: string) => `/api/rooms/${roomId}/uploads/${fileId}`;

beforeAll(async () => {
  server = await startTestServer();
  for (const name of READERS) {
    people[name] = await server.person(name);
    const signedIn = await fetch(`${server.url}/sign-in`, {
      method: 'POST',
      redirect: 'manual',
      headers: { origin: server.url },
      body: new URLSearchParams({ email: people[name].email, password: PASSWORD, next: '/' }),
    });
    cookies[name] = signedIn.headers.get('set-cookie')!.split(';')[0]!;
  }
  const { owner } = people;
  orgId = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  for (const name of ['editor', 'viewer', 'member', 'admin', 'left'] as const) {
    const { invite } = (
      await owner.call('POST', `/orgs/${orgId}/invites`, { role: name === 'admin' ? name : 'member' })
    ).body;
    await people[name].call('POST', `/orgs/invites/${invite.code}/join`);
  }
  roomId = (await owner.call('POST', '/rooms', { name: 'Session', orgId, visibility: 'private' })).body.id;
  for (const name of ['editor', 'viewer', 'guest', 'left'] as const) {
    const { code } = (await owner.call('POST', `/auth/${roomId}/invite`, { role: name === 'viewer' ? name : 'editor' }))
      .body;
    await people[name].call('POST', `/auth/invite/${code}/join`);
  }
  for (const [index, { inRoom, by, visibility }] of TABLE.entries()) {
    const [shown, dropped] = [await upload(), await upload()];
    const text = (fileId: string) => ({ title: `Doc ${index}`, content: `![](${uploadPath(fileId)})`, orgId });
    const { id } = (await people[by].call('POST', inRoom ? `/rooms/${roomId}/docs` : '/docs', text(dropped))).body.doc;
    await people[by].call('PATCH', `/docs/${id}`, { ...text(shown), expectedVersion: 1 });
    await people[by].call('PATCH', `/docs/${id}/visibility`, { visibility });
    made.push({ id, shown, dropped });
  }
  await owner.call('DELETE', `/orgs/${orgId}/members/${people.left.id}`);
});
afterAll(() => server.close());

/** The answer of a tool, or its refusal after an exclamation mark. */
function callTool(name: string, caller: Partial<ToolCaller>, input: object): string {
  const tool = docTools(server.ctx).tools.find((each) => each.name === name)!;
  try {
    const whole = { personId: people.owner.id, orgId, roomId, agentId: 'agent', ...caller };
    const answer = tool.call(whole, tool.input.parse(input)) as string | AgentText;
    return typeof answer === 'string' ? answer : answer.text;
  } catch (error) {
    if (error instanceof Failure) return `! ${error.message}`;
    throw error;
  }
}

const get = (path: string, headers: Record<string, string> = {}) => fetch(server.url + path, { headers });

test.each(TABLE.map((row, index) => ({ ...row, index })))(
  'a $visibility doc by $by (in a room: $inRoom)',
  async ({ inRoom, visibility, rights, index }) => {
    const { id, shown, dropped } = made[index]!;
    const path = `/docs/${id}`;
    const title = `Doc ${index}`;
    for (const [column, name] of READERS.entries()) {
      const person = people[name];
      const may = async (method: string, to: string, body?: object) =>
        (await person.call(method, to, body)).status < 300;
      const lists = async (to: string) => JSON.stringify((await person.call('GET', to)).body).includes(id);
      const bearer = { Authorization: `Bearer ${person.token}` };
      const cookie = { cookie: cookies[name] };
      const caller = { personId: person.id };
      const doc: Doc | undefined = (await person.call('GET', path)).body.doc;
      // The writes change nothing, so the next reader finds the same doc.
      const same = { title, content: `![](${uploadPath(shown)})`, expectedVersion: 2 };

      const reads = rights[column] !== '-';
      const belongs = reads && rights[column] !== 'L';
      const manages = rights[column] === 'M';
      const isOfRoom = IN_ROOM.includes(name);
      const facts = {
        read: [doc !== undefined, reads],
        page: [(await (await get(path, cookie)).text()).includes(title), reads],
        toolRead: [callTool('plove_read_doc', caller, { id }).includes(title), reads],
        place: [Boolean(doc?.orgId || doc?.roomId || doc?.roomName), belongs],
        roomName: [doc?.roomName !== undefined, inRoom && isOfRoom],
        history: [await lists(`${path}/versions`), reads],
        olderVersions: [(await person.call('GET', `${path}/versions`)).body.versions?.length === 2, belongs],
        oldText: [await may('GET', `${path}/versions/1`), belongs],
        teamList: [await lists(`/docs?orgId=${orgId}`), IN_TEAM.includes(name) && (inRoom ? belongs : reads)],
        personalList: [await lists('/docs'), false],
        roomList: [await lists(`/rooms/${roomId}/docs`), inRoom && isOfRoom],
        picture: [(await get(uploadPath(shown), bearer)).ok, isOfRoom || (inRoom && reads)],
        droppedPicture: [(await get(uploadPath(dropped), bearer)).ok, isOfRoom],
        pagePicture: [(await get(`${path}/files/${shown}`, cookie)).ok, inRoom && reads],
        droppedPagePicture: [(await get(`${path}/files/${dropped}`, cookie)).ok, false],
        flags: [doc?.canEdit === true && doc.canManage, manages],
        save: [await may('PATCH', path, same), manages],
        restore: [await may('POST', `${path}/versions/2/restore`, {}), manages],
        share: [await may('PATCH', `${path}/visibility`, { visibility }), manages],
        toolUpdate: [!callTool('plove_update_doc', caller, { id, ...same }).startsWith('!'), manages],
        delete: [!manages && (await may('DELETE', path)), false],
      };
      expect(
        Object.entries(facts).flatMap(([what, [actual, expected]]) => (actual === expected ? [] : what)),
        name,
      ).toEqual([]);
    }

    const isPublic = visibility === 'public';
    expect((await get(`/api/public${path}`)).ok).toBe(isPublic);
    expect((await (await get(path)).text()).includes('type="password"')).toBe(!isPublic);
    const picture = await get(`${path}/files/${shown}`);
    expect([picture.ok, picture.headers.get('cache-control')]).toEqual([isPublic && inRoom, 'no-store']);
    const listed = callTool('plove_list_docs', { personId: people.editor.id }, {});
    expect(listed.includes(id)).toBe(visibility !== 'private');
  },
);

test('only a doc that its sender may read can be attached', async () => {
  const window = await enter(people.owner, roomId);
  window.socket.emit('plove-message', 'Look', null, { docIds: [made[4]!.id] });
  window.socket.emit('plove-message', 'Look', null, { docIds: [made[0]!.id] });
  await expect.poll(() => window.messages).toMatchObject([{ attachments: [{ id: made[0]!.id, name: 'Doc 0' }] }]);
  expect(window.errors).toEqual([expect.stringContaining('Remove it and send again')]);
});

describe('in a run without a room', () => {
  const run = { id: 'run_1', origin: 'automation', mode: 'agent' } as RunRow;
  const caller = { roomId: 'automation_run', run };

  test('an agent writes into the workspace, edits only what it names exactly, and leaves one card', async () => {
    docAuthors(server.ctx).automation = () => ({ label: 'Nightly', automation: { id: 'auto_1', name: 'Nightly' } });
    const [id] = /doc_\w+/.exec(callTool('plove_create_doc', caller, { title: 'Report', content: 'aaa one two' }))!;
    const update = (input: object, from: Partial<ToolCaller> = caller) =>
      callTool('plove_update_doc', from, { id, expectedVersion: 1, ...input });
    const good = { find: 'one', replace: '$& 1' };

    expect(update({ edits: [good, { find: 'aa', replace: '' }] })).toMatch(/^! .*edit 2 occurs more than once/);
    expect(update({ edits: [good, { find: 'three', replace: '' }] })).toMatch(/^! .*edit 2 isn’t in the doc/);
    expect(update({ edits: [{ find: 'aaa one two', replace: ' ' }] })).toBe('! Add some content.');
    expect(update({ edits: [good] }, { ...caller, run: { ...run, mode: 'plan' } })).toMatch(/^! .*plan mode/);
    expect(update({ edits: [good] }, { ...caller, orgId: people.owner.personalId })).toMatch(/^! There is no such doc/);
    expect(update({ edits: [good] })).toContain('version 2');
    expect(update({ content: 'Late' })).toMatch(/^! .*Read it again/);

    expect((await people.member.call('GET', `/docs/${id}`)).body.doc).toMatchObject({
      content: 'aaa $& 1 two',
      authorLabel: 'Nightly',
      automationId: 'auto_1',
    });
    expect(messagesBefore(server.ctx.db, caller, null, 10).messages).toMatchObject([
      { status: 'done', content: '', docs: [{ id, version: 2, change: 'updated', excerpt: 'aaa $& 1 two' }] },
    ]);
  });
});

test('an agent finds a doc by the words that it holds, whatever their order and endings', async () => {
  for (const [title, content] of [
    ['Handbook', 'Everybody has 30 days of paid vacation.'],
    ['Office', 'Lunch is paid for.'],
  ]) {
    await people.owner.call('POST', '/docs', { orgId, title, content });
  }
  const found = (query: string) =>
    [...callTool('plove_list_docs', {}, { query }).matchAll(/"title": "(\w+)/g)].map(([, title]) => title);
  expect(found('paid')).toEqual(['Office', 'Handbook']);
  expect(found('How many paid vacations?')).toEqual(['Handbook', 'Office']);
  expect(found('quarterly figures')).toEqual([]);
});

test('in an archived room the text stays as it is, but a doc can be unshared and deleted', async () => {
  const { owner, viewer } = people;
  const text = { title: 'New', content: 'Text' };
  expect((await viewer.call('POST', `/rooms/${roomId}/docs`, text)).status).toBe(403);
  await owner.call('POST', `/rooms/${roomId}/archive`);
  const path = `/docs/${made[2]!.id}`;
  expect((await owner.call('POST', `/rooms/${roomId}/docs`, text)).status).toBe(409);
  expect((await owner.call('PATCH', path, { ...text, expectedVersion: 2 })).body.error).toContain('archived');
  expect((await owner.call('PATCH', `${path}/visibility`, { visibility: 'room' })).body.doc).toMatchObject({
    canEdit: false,
    canManage: true,
    slug: 'doc-2',
  });
  expect((await get('/api/public/docs/doc-2')).status).toBe(404);
  expect((await owner.call('DELETE', path)).status).toBe(204);
});
