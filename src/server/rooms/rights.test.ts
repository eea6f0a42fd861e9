import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { mayInRoom, type RoomAction } from '../../common/room-rights';
import type { ControlMode, RoomRole } from '../../common/rooms';
import { askRoom } from '../approvals/approvals';
import { addMessage } from '../runs/messages';
import { liveRunOf } from '../runs/run';
import { enter, NEW_AGENT, type PlayedMachine, playAgents, type TestWindow } from '../testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { removeFromRoom } from './membership';
import { isRoomOpen, liveRooms, openRoomIds, roomAccess, roomIdsIn } from './room';
import { updateSeat } from './seat';

let server: TestServer;
let machine: PlayedMachine;
let owner: TestPerson;
let people: { who: string; person: TestPerson; role: RoomRole; canManage: boolean }[];
let team: string;

beforeAll(async () => {
  server = await startTestServer();
  owner = await server.person('Owner');
  const [editor, viewer, admin] = (await Promise.all(['Editor', 'Viewer', 'Admin'].map(server.person))) as [
    TestPerson,
    TestPerson,
    TestPerson,
  ];
  team = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  for (const [person, role] of [
    [editor, 'member'],
    [viewer, 'member'],
    [admin, 'admin'],
  ] as const) {
    const { code } = (await owner.call('POST', `/orgs/${team}/invites`, { role })).body.invite;
    await person.call('POST', `/orgs/invites/${code}/join`);
  }
  people = [
    { who: 'viewer', person: viewer, role: 'viewer', canManage: false },
    { who: 'editor', person: editor, role: 'editor', canManage: false },
    { who: 'admin who is a viewer here', person: admin, role: 'viewer', canManage: true },
    { who: 'owner', person: owner, role: 'owner', canManage: true },
  ];
  machine = await playAgents(owner, 'laptop', { maxConcurrent: 16 });
});
afterAll(() => server.close());

/** A room with an agent, in which everybody has their role. */
async function createRoom(controlMode: ControlMode) {
  const roomId: string = (await owner.call('POST', '/rooms', { name: 'Session', orgId: team, controlMode })).body.id;
  for (const { person, role } of people) {
    if (person === owner) continue;
    await person.call('POST', `/rooms/${roomId}/open`);
    await owner.call('PATCH', `/rooms/${roomId}/members/${person.id}`, { role });
  }
  const agentId: string = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id }))
    .body.id;
  return { roomId, agentId };
}
type Room = Awaited<ReturnType<typeof createRoom>>;

/** Whether the server let a socket event through: it refuses with an error, and shows an effect otherwise. */
async function tried(window: TestWindow, event: string, ...args: unknown[]): Promise<boolean> {
  window.errors.length = 0;
  const before = window.heard.length;
  window.socket.emit(event, ...args);
  const effect = () =>
    window.heard.slice(before).some(([name]) => !['error', 'presence', 'members-updated'].includes(name as string));
  await vi.waitFor(() => expect(window.errors.length > 0 || effect()).toBe(true));
  // What was heard may have been about something else. A refusal comes before the answer to a later question.
  const page = new Promise((heard) => window.socket.once('chat-history-page', heard));
  window.socket.emit('load-chat-history', { beforeTs: 0 });
  await page;
  return window.errors.length === 0;
}

const ok = async (answer: Promise<{ status: number }>) => (await answer).status < 300;

/** One thing that people do for each right, over the door that the app uses. */
const DEEDS: [RoomAction, string, (room: Room, person: TestPerson, window: TestWindow) => Promise<boolean>][] = [
  ['read', 'reads', ({ roomId }, person) => ok(person.call('GET', `/rooms/${roomId}`))],
  ['read', 'posts in a space', (_, __, window) => tried(window, 'space-message', 'Hello', {})],
  [
    'direct',
    'messages an agent',
    async ({ roomId, agentId }, _, window) => {
      const isIn = await tried(window, 'plove-message', agentId, 'Hello', null);
      await owner.call('POST', `/rooms/${roomId}/abort`);
      await vi.waitFor(() => expect(window.statuses[agentId]).toBe('idle'));
      return isIn;
    },
  ],
  [
    'direct',
    'dismisses a plan',
    ({ roomId, agentId }, _, window) => {
      const plan = { roomId, agentId, role: 'assistant', content: 'Plan', planStatus: 'pending' } as const;
      return tried(window, 'dismiss-plan', { messageId: addMessage(server.ctx, plan).id });
    },
  ],
  [
    'direct',
    'skips questions',
    ({ agentId }, _, window) => {
      updateSeat(server.ctx.db, agentId, { asks: 1 });
      return tried(window, 'skip-questions', agentId);
    },
  ],
  ['direct', 'stops agents', ({ roomId }, person) => ok(person.call('POST', `/rooms/${roomId}/abort`))],
  [
    'decide',
    'decides an approval',
    async ({ roomId, agentId }, _, window) => {
      const host = await enter(owner, roomId);
      const run = machine.nextPrompt();
      host.socket.emit('plove-message', agentId, 'Work', null);
      await run;
      const call = { toolName: 'Bash', detail: 'ls', path: '' };
      const asker = liveRunOf(server.ctx.db, roomId, agentId)!;
      void askRoom(server.ctx, asker, call, new AbortController().signal, { mustWait: () => true });
      await vi.waitFor(() => expect(window.approvals).toHaveLength(1));
      const isIn = await tried(window, 'tool-approval-decision', window.approvals[0]!.id, true, null);
      await owner.call('POST', `/rooms/${roomId}/abort`);
      await vi.waitFor(() => expect([window.statuses[agentId], window.approvals.length]).toEqual(['idle', 0]));
      return isIn;
    },
  ],
  ['engage', 'asks for a review', (_, __, window) => tried(window, 'flag-review', {})],
  [
    'work',
    'chooses a model',
    ({ roomId }, person) => ok(person.call('PATCH', `/rooms/${roomId}/model`, { modelId: 'opus' })),
  ],
  [
    'manage',
    'changes settings',
    ({ roomId }, person) => ok(person.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode: 'off' })),
  ],
  ['manage', 'invites', ({ roomId }, person) => ok(person.call('POST', `/auth/${roomId}/invite`, {}))],
  [
    'manage',
    'renames an agent',
    ({ roomId, agentId }, person) => ok(person.call('PATCH', `/rooms/${roomId}/agents/${agentId}`, { label: 'Bolt' })),
  ],
];

test.each<[ControlMode, boolean]>([
  ['open', false],
  ['driver', false],
  ['driver', true],
  ['host', false],
])(
  'in a room with control "%s" (everyone driving: %s) the server keeps the table of rights',
  async (controlMode, drivesAgent) => {
    const room = await createRoom(controlMode);
    const found: string[] = [];
    const expected: string[] = [];
    for (const { who, person, role, canManage } of people) {
      const window = await enter(person, room.roomId);
      for (const [action, deed, act] of DEEDS) {
        server.ctx.db
          .prepare('UPDATE seats SET driver_id = ? WHERE id = ?')
          .run(drivesAgent ? person.id : null, room.agentId);
        const isIn = await act(room, person, window);
        found.push(`${who} ${deed}: ${isIn}`);
        expected.push(`${who} ${deed}: ${mayInRoom(action, { role, canManage, controlMode, drivesAgent })}`);
      }
      window.socket.disconnect();
    }
    expect(found).toEqual(expected);
  },
);

test('the lists of open rooms say what each room says by itself', async () => {
  const { db } = server.ctx;
  const { person: editor } = people[1]!;
  const guest = await server.person('Guest');
  const create = async (body: object): Promise<string> =>
    (await owner.call('POST', '/rooms', { name: 'Session', orgId: team, ...body })).body.id;
  const rooms = [
    await create({}),
    await create({ visibility: 'private' }),
    (await createRoom('open')).roomId,
    await create({}),
    await create({}),
  ];
  const [, secret, , closed, archived] = rooms as [string, string, string, string, string];
  const { code } = (await owner.call('POST', `/auth/${secret}/invite`, { role: 'viewer' })).body;
  await guest.call('POST', `/auth/invite/${code}/join`);
  await editor.call('POST', `/rooms/${closed}/open`);
  removeFromRoom(server.ctx, { ...owner, tokenId: '' }, closed, editor.id);
  await owner.call('POST', `/rooms/${archived}/archive`);
  for (const person of [...people.map((each) => each.person), guest]) {
    const each = roomIdsIn(db, team).flatMap((id) => roomAccess(db, person, id) ?? []);
    const ids = each.map(({ room }) => room.id);
    expect(openRoomIds(db, team, person.id).sort()).toEqual(ids.sort());
    expect(rooms.filter((id) => isRoomOpen(db, team, person.id, id))).toEqual(rooms.filter((id) => ids.includes(id)));
    const byId = (a: { room: { id: string } }, b: { room: { id: string } }) => a.room.id.localeCompare(b.room.id);
    const live = each.filter(({ room }) => room.status !== 'archived').sort(byId);
    expect(liveRooms(db, person, team).sort(byId)).toEqual(live);
  }
  expect([secret, closed].map((id) => isRoomOpen(db, team, editor.id, id))).toEqual([false, false]);
});
