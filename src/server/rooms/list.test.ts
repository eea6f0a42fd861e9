import { expect, onTestFinished, test, vi } from 'vitest';
import type { RoomListItem } from '../../common/rooms';
import { enter, NEW_AGENT, playAgents } from '../testing/room';
import { startTestServer, type TestPerson } from '../testing/server';

test('an unchanged list is answered with 304, and every change that it shows ends that', async () => {
  const server = await startTestServer();
  onTestFinished(() => server.close());
  const [owner, member] = [await server.person('Owner'), await server.person('Member')];
  const orgId = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const { code } = (await owner.call('POST', `/orgs/${orgId}/invites`, {})).body.invite;
  await member.call('POST', `/orgs/invites/${code}/join`);
  const room = (await owner.call('POST', '/rooms', { name: 'Session', orgId })).body.id;
  const machine = await playAgents(owner, 'laptop');

  let etag = '';
  async function poll(person: TestPerson, query = '&archived=0'): Promise<RoomListItem[] | 'unchanged'> {
    const headers = { authorization: `Bearer ${person.token}`, 'if-none-match': etag };
    const response = await fetch(`${server.url}/api/rooms?orgId=${orgId}${query}`, { headers });
    etag = response.headers.get('etag')!;
    return response.status === 304 ? 'unchanged' : ((await response.json()) as RoomListItem[]);
  }
  expect(await poll(owner)).toMatchObject([{ id: room, myCanManage: true }]);
  expect(await poll(owner)).toBe('unchanged');
  expect(await poll(member)).toMatchObject([{ id: room, myCanManage: false }]);

  const agent = (await owner.call('POST', `/rooms/${room}/agents`, { ...NEW_AGENT, machineId: machine.id })).body.id;
  expect(await poll(member)).toMatchObject([{ seats: [{ agentId: agent, working: false }] }]);
  const window = await enter(owner, room);
  expect(await poll(member)).toMatchObject([{ participantCount: 1 }]);
  window.socket.emit('plove-message', agent, 'Work', null);
  await machine.nextPrompt();
  expect(await poll(member)).toMatchObject([{ workingAgents: 1 }]);
  await owner.call('PATCH', '/auth/profile', { name: 'Renamed' });
  expect(await poll(member)).toMatchObject([{ memberPreview: [{ name: 'Renamed' }] }]);
  await owner.call('PATCH', `/orgs/${orgId}`, { name: 'Crew' });
  expect(await poll(member)).toMatchObject([{ orgName: 'Crew' }]);
  await member.call('POST', `/rooms/${room}/open`);
  expect(await poll(member)).toMatchObject([{ memberCount: 2 }]);
  window.socket.disconnect();
  await vi.waitFor(async () => expect(await poll(member)).toMatchObject([{ participantCount: 0 }]));

  await owner.call('PATCH', `/rooms/${room}/visibility`, { visibility: 'private' });
  expect(await poll(member)).toEqual([]);
  await owner.call('POST', `/rooms/${room}/archive`);
  etag = '';
  expect(await poll(owner)).toEqual([]);
  expect(await poll(owner, '')).toMatchObject([{ status: 'archived' }]);
});
