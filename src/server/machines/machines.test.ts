import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { createStandInHome } from '../../../test/stand-in-home';
import type { AgentToolInfo } from '../../common/worker';
import { playMachine, startTestMachine } from '../testing/machine';
import { enter, NEW_AGENT, playAgents } from '../testing/room';
import { nextEvent, startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { workerReady } from '../testing/worker-ready';
import { machineById, mayOpenTerminal, saveMachine } from './machine';
import { isMachineCredential, machineByCredential } from './setup-tokens';

let server: TestServer;
let owner: TestPerson;
let member: TestPerson;
let stranger: TestPerson;
let team: string;
beforeAll(async () => {
  server = await startTestServer();
  owner = await server.person('Owner');
  member = await server.person('Member');
  stranger = await server.person('Stranger');
  team = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const { code } = (await owner.call('POST', `/orgs/${team}/invites`, {})).body.invite;
  await member.call('POST', `/orgs/invites/${code}/join`);
});
afterAll(() => server.close());

const claude = { id: 'claude' as const, label: 'Claude Code', installed: true };

async function connectServer(options: object = {}, maker = owner) {
  const body = { kind: 'team', orgId: team, keyPolicy: 'team_keys', maxUses: 1, ...options };
  const { commands } = (await maker.call('POST', '/machines/tokens', body)).body;
  const token = commands.script.match(/--token (\S+)/)[1];
  const redeem = () => owner.call('POST', '/machines/connect', { token, hostname: 'vm', os: 'linux', arch: 'x64' });
  return { redeem, machineId: (await redeem()).body.machineId as string };
}

const idsFor = async (who: TestPerson, query = '') =>
  (await who.call('GET', `/machines${query}`)).body.machines.map(({ id }: { id: string }) => id);

test('a worker that connects again keeps what its person has set', async () => {
  const { db } = server.ctx;
  saveMachine(db, { personId: owner.id }, workerReady('desktop-1', { agents: [claude] }));
  const patch = { name: 'Studio', maxConcurrent: 2, allowedRoots: ['/work', '/work'] };
  expect((await owner.call('PATCH', '/machines/desktop-1', patch)).status).toBe(200);
  saveMachine(
    db,
    { personId: owner.id },
    workerReady('desktop-1', { agents: [], machineName: 'renamed', maxConcurrent: 9 }),
  );
  expect((await owner.call('GET', '/machines?orgId=personal')).body.machines).toMatchObject([
    {
      id: 'desktop-1',
      name: 'Studio',
      hostname: 'renamed',
      maxConcurrent: 2,
      allowedRoots: ['/work'],
      agents: [{ id: 'claude' }],
      online: false,
      canManage: true,
    },
  ]);
  expect(() => saveMachine(db, { personId: stranger.id }, workerReady('desktop-1'))).toThrow('another account');
});

test('settings reach the connected worker, and removal ends its connection', async () => {
  const worker = await playMachine(owner, 'desktop-2');
  const settings = nextEvent(worker, 'worker:settings');
  const { machine } = (await owner.call('PATCH', '/machines/desktop-2', { maxConcurrent: 3 })).body;
  expect(machine.online).toBe(true);
  expect(await settings).toEqual({
    allowedRoots: [],
    maxConcurrent: 3,
    confirms: true,
    confirmsReverts: true,
    keepsReplies: true,
    resumesTerminals: true,
  });
  const [revoked, closed] = [vi.fn(), nextEvent(worker, 'disconnect')];
  worker.on('worker:revoked', revoked);
  expect((await owner.call('DELETE', '/machines/desktop-2')).status).toBe(204);
  await closed;
  expect(await idsFor(owner)).not.toContain('desktop-2');
  // A worker that is told so never tries again; a person's own computer may.
  expect(revoked).not.toHaveBeenCalled();
});

test('a tool that was installed into a new folder is found when somebody looks at the machine', async () => {
  const home = createStandInHome();
  onTestFinished(() => home.remove());
  const person = await server.person('Installer');
  const machine = await startTestMachine(server, person);
  onTestFinished(() => machine.stop());
  const codex = async () => {
    const { machines } = (await person.call('GET', '/machines')).body;
    return machines
      .find(({ id }: { id: string }) => id === machine.id)
      .agents.find(({ id }: AgentToolInfo) => id === 'codex');
  };
  await vi.waitFor(async () => expect(await codex()).toMatchObject({ installed: false }));
  mkdirSync(join(home.path, 'fresh'));
  writeFileSync(join(home.path, 'fresh', 'codex'), '#!/bin/sh\necho codex-cli 0.140.0\n', { mode: 0o755 });
  writeFileSync(join(home.path, '.profile'), `PATH="$PATH:${home.path}/fresh"\n`);
  await person.call('POST', '/machines/find-tools');
  await vi.waitFor(async () =>
    expect(await codex()).toMatchObject({ installed: true, tooOld: 'to ask', update: 'codex update' }),
  );
});

test('who sees and changes a team’s machine', async () => {
  const { machineId } = await connectServer();
  const patch = (who: TestPerson, body: object) => who.call('PATCH', `/machines/${machineId}`, body);
  const seen = async () => [
    (await idsFor(member)).includes(machineId),
    (await idsFor(member, `?orgId=${team}`)).includes(machineId),
  ];
  expect(await seen()).toEqual([true, true]);
  expect(await idsFor(owner, '?orgId=personal')).not.toContain(machineId);
  expect((await patch(member, { name: 'Mine' })).status).toBe(403);
  expect((await patch(stranger, { name: 'Mine' })).status).toBe(404);
  expect((await stranger.call('GET', `/machines?orgId=${team}`)).status).toBe(403);

  await patch(owner, { visibility: 'admins' });
  expect(await seen()).toEqual([false, false]);
  expect((await member.call('GET', `/machines/${machineId}/runs`)).status).toBe(404);
  // Someone who has left the team can't be chosen.
  const chosen = await patch(owner, { visibility: 'selected', memberIds: [member.id, stranger.id] });
  expect(chosen.body.machine.memberIds).toEqual([member.id]);
  expect(await seen()).toEqual([true, true]);

  const shell = (who: TestPerson) => mayOpenTerminal(server.ctx.db, who.id, machineById(server.ctx.db, machineId)!);
  expect([shell(owner), shell(member)]).toEqual([true, false]);
  await patch(owner, { terminalEnabled: true });
  expect([shell(member), shell(stranger)]).toEqual([true, false]);
});

test('who leaves is no longer among the selected people; their agents on a team’s machine go on for the session’s host', async () => {
  const { redeem } = await connectServer({ maxUses: 2, keyPolicy: 'machine' });
  const { machineId, credential } = (await redeem()).body;
  const machine = await playAgents({ ...owner, socket: owner.socketWith(credential) }, machineId);
  const leaver = await server.person('Leaver');
  const comeIn = async (role: string) => {
    const { code } = (await owner.call('POST', `/orgs/${team}/invites`, { role })).body.invite;
    await leaver.call('POST', `/orgs/invites/${code}/join`);
  };
  await comeIn('admin');
  const selected = { visibility: 'selected', memberIds: [leaver.id] };
  await owner.call('PATCH', `/machines/${machineId}`, selected);
  const addIn = async (host: TestPerson) => {
    const room = (await host.call('POST', '/rooms', { name: 'Work', orgId: team, visibility: 'team' })).body.id;
    const agent = (await leaver.call('POST', `/rooms/${room}/agents`, { ...NEW_AGENT, machineId })).body.id;
    return { room, agent, files: `/rooms/${room}/agents/${agent}/workspace/files` };
  };
  const [own, members] = [await addIn(leaver), await addIn(member)];
  await owner.call('DELETE', `/orgs/${team}/members/${leaver.id}`);

  expect((await owner.call('GET', own.files)).status).toBe(200);
  const prompt = machine.nextPrompt();
  (await enter(owner, own.room)).socket.emit('plove-message', own.agent, 'Go on', null);
  expect((await prompt).agentId).toBe(own.agent);
  // Its host was never let onto that machine.
  expect((await member.call('GET', members.files)).status).toBe(409);

  await new Promise((resolve) => setTimeout(resolve, 2));
  await comeIn('member');
  expect(await idsFor(leaver, `?orgId=${team}`)).not.toContain(machineId);
  const listed = (await owner.call('GET', `/machines?orgId=${team}`)).body.machines;
  expect(listed.find(({ id }: { id: string }) => id === machineId).memberIds).toEqual([]);
});

test.each([
  [{ maxConcurrent: 0 }],
  [{ maxConcurrent: 17 }],
  [{ maxConcurrent: 1.5 }],
  [{ name: '  ' }],
  // A blank folder would count as none, and none means no limit.
  [{ allowedRoots: [' '] }],
  [{ allowedRoots: ['code'] }],
  [{ visibility: 'admins' }],
])('settings that make no sense are refused: %j', async (patch) => {
  saveMachine(server.ctx.db, { personId: owner.id }, workerReady('desktop-3'));
  expect((await owner.call('PATCH', '/machines/desktop-3', patch)).status).toBe(400);
});

test('a server signs in as itself until it is removed', async () => {
  const { db } = server.ctx;
  const { redeem } = await connectServer({ maxUses: 2 });
  const { machineId, credential } = (await redeem()).body;
  expect(isMachineCredential(credential) && machineByCredential(db, credential)?.id).toBe(machineId);
  saveMachine(db, { machineId }, workerReady(machineId, { client: 'cli' }));
  for (const other of [{ machineId: 'another' }, { personId: owner.id }]) {
    expect(() => saveMachine(db, other, workerReady(machineId))).toThrow('another account');
  }
  await owner.call('DELETE', `/machines/${machineId}`);
  expect(machineByCredential(db, credential)).toBeUndefined();
});

test('cloned VMs of a token without a name can be told apart', async () => {
  const { redeem } = await connectServer({ name: '', maxUses: 2 });
  expect((await redeem()).body.name).toBe('vm 2');
});

test('a setup token lets in as many machines as it says, and none after it was revoked', async () => {
  const { redeem, machineId } = await connectServer({ name: 'build-server', maxUses: 2 });
  expect((await redeem()).body).toMatchObject({ name: 'build-server 2', credential: expect.any(String) });
  expect(await redeem()).toEqual({
    status: 403,
    body: { error: 'That setup token has expired or was used up. Create a new one in Nuvra.' },
  });
  expect((await owner.call('GET', '/machines')).body.machines).toContainEqual(
    expect.objectContaining({
      id: machineId,
      name: 'build-server',
      headless: true,
      kind: 'team',
      keyPolicy: 'team_keys',
    }),
  );

  const pending = await connectServer({ maxUses: 5 });
  const tokens = async (who: TestPerson) => (await who.call('GET', `/machines?orgId=${team}`)).body.tokens;
  expect(await tokens(member)).toEqual([]);
  const [{ id }] = await tokens(owner);
  expect((await member.call('DELETE', `/machines/tokens/${id}`)).status).toBe(403);
  expect((await stranger.call('DELETE', `/machines/tokens/${id}`)).status).toBe(403);
  expect((await owner.call('DELETE', `/machines/tokens/${id}`)).status).toBe(204);
  expect((await pending.redeem()).status).toBe(403);
  const asked = { kind: 'team', orgId: team, keyPolicy: 'machine', maxUses: 1 };
  expect((await member.call('POST', '/machines/tokens', asked)).status).toBe(403);
});

test('a team’s setup token works only while its maker may add machines, and not after its day', async () => {
  const setRole = (role: string) => owner.call('PATCH', `/orgs/${team}/members/${member.id}`, { role });
  await setRole('admin');
  const { redeem } = await connectServer({ maxUses: 3 }, member);
  await setRole('member');
  expect(await redeem()).toMatchObject({ status: 403, body: { error: expect.stringContaining('can no longer add') } });
  await setRole('admin');
  expect((await redeem()).status).toBe(200);
  server.ctx.db.prepare('UPDATE setup_tokens SET expires_at = ?').run(Date.now() - 1);
  expect((await redeem()).status).toBe(403);
  await setRole('member');
});

test('a machine names only the rooms that the caller may open', async () => {
  const { machineId, credential } = (await (await connectServer({ maxUses: 2, keyPolicy: 'machine' })).redeem()).body;
  const machine = await playAgents({ ...owner, socket: owner.socketWith(credential) }, machineId);
  for (const visibility of ['team', 'private']) {
    const roomId = (await owner.call('POST', '/rooms', { name: visibility, orgId: team, visibility })).body.id;
    const agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId })).body.id;
    (await enter(owner, roomId)).socket.emit('plove-message', agentId, 'Work', null);
    await machine.nextPrompt();
  }
  const runs = async (who: TestPerson) => (await who.call('GET', `/machines/${machineId}/runs`)).body.runs;
  expect(await runs(owner)).toMatchObject([{ roomName: 'team' }, { roomName: 'private' }]);
  expect(await runs(member)).toMatchObject([{ roomName: 'team' }]);
});

test.each([
  [{}, true],
  [{ webUrl: 'https://nuvra.example.com' }, false],
  [{ webUrl: 'https://nuvra.example.com', serverUrl: 'http://localhost:4774' }, true],
])('with the addresses %j the commands carry a warning: %s', async (config, warns) => {
  const other = await startTestServer({ config });
  onTestFinished(() => other.close());
  const request = { kind: 'personal', keyPolicy: 'machine', maxUses: 1 };
  const { body } = await (await other.person('Owner')).call('POST', '/machines/tokens', request);
  expect('note' in body).toBe(warns);
});
