// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import type { ReviewPing, RoomInfo } from '../../../common/rooms';
import { windowMemory } from '../../lib/window-memory';
import { agent, message } from '../../testing/room-server';
import type { LiveRoom } from '../live/live-room';
import { EMPTY_ROOM, type RoomSocketState, withChange } from '../live/room-state';
import { createRoomStore } from './room-store';
import type { RoomFrame } from './room-view';
import { readRoomViewPrefs, writeRoomViewPrefs } from './view-prefs';

/** Where the person has written something. */
const written = vi.hoisted((): string[] => []);
vi.mock('../../state/drafts', () => ({ writtenBelow: () => written }));

const info = (more: Partial<RoomInfo> = {}) => ({ id: 'r', name: 'Room', ownerId: 'owner', ...more }) as RoomInfo;

/** A view of a room that the test plays. */
function open(given: Partial<RoomFrame> = {}) {
  const frame: RoomFrame = {
    roomId: 'r',
    userName: 'Me',
    userId: 'me',
    roomInfo: info(),
    onRoomInfo: () => {},
    variant: 'page',
    homeHref: '/',
    ...given,
  };
  let state = EMPTY_ROOM;
  const listeners = new Set<() => void>();
  const room = {
    getState: () => state,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  } as unknown as LiveRoom;
  const store = createRoomStore(room, frame);
  store.subscribe(() => {});
  return {
    store,
    view: store.getView,
    turnTo: (variant: RoomFrame['variant']) => store.setFrame({ ...frame, variant }),
    update(change: Partial<RoomSocketState>) {
      state = withChange(state, change);
      for (const listener of listeners) listener();
    },
  };
}

beforeEach(() => {
  localStorage.clear();
  windowMemory.set({});
  written.length = 0;
});

test('a room opens at the agent that it was left at, and shows the first that works until that one is there', () => {
  writeRoomViewPrefs('r', { selectedAgentId: 'c' });
  const { view, update, store } = open();
  update({ agents: [agent('int', { kind: 'integrator' }), agent('a', { status: 'stopped' }), agent('b')] });
  expect(view().selectedAgent?.id).toBe('b');
  update({ agents: [agent('a'), agent('b'), agent('c')] });
  expect(view().selectedAgent?.id).toBe('c');
  // Whoever is looked at stays, stopped or not.
  update({ agents: [agent('a'), agent('b'), agent('c', { status: 'stopped' })] });
  expect(view().selectedAgent?.id).toBe('c');
  update({ agents: [agent('a'), agent('b')] });
  store.choose({ selectedAgentId: 'b', chatFilterAgentId: 'gone' });
  expect(view()).toMatchObject({ selectedAgentId: 'b', chatFilterAgentId: null });
  expect(readRoomViewPrefs('r')).toMatchObject({ selectedAgentId: 'b' });

  const allStopped = open();
  allStopped.update({ agents: [agent('x', { status: 'stopped' })] });
  expect(allStopped.view()).toMatchObject({ selectedAgentId: null, selectedAgent: { id: 'x' } });
});

test('agents stand side by side as the person chose, else all of them', () => {
  const agents = [agent('a'), agent('b'), agent('c')];
  const opened = (given?: Partial<RoomFrame>, present = agents) => {
    const room = open(given);
    room.update({ agents: present, isLive: true, messages: [message('question', 1, { agentId: 'b' })] });
    return room;
  };
  expect(opened({ variant: 'tile' }).view().splitActive).toBe(false);
  // Also before they are there, from what the list said of the room.
  const listed = (agentCount: number) => open({ roomInfo: { ...info(), agentCount } }).view().splitActive;
  expect([listed(1), listed(2)]).toEqual([false, true]);
  const { view, store } = opened();
  expect(view()).toMatchObject({ splitActive: true, visibleIds: ['a', 'b', 'c'] });
  store.choose({ visibleIds: ['b', 'c'] });
  expect(opened().view()).toMatchObject({ splitActive: true, visibleIds: ['b', 'c'] });
  // One that was stopped has no pane at the next opening, unless it holds what it didn't take.
  const isStopped = agents.with(1, agent('b', { status: 'stopped' }));
  expect(opened({}, isStopped).view().visibleIds).toEqual(['c']);
  for (const place of ['b', 'answers:question']) {
    written.splice(0, 2, 'me:room:r:space:x', `me:room:r:${place}`);
    expect(opened({}, isStopped).view().visibleIds).toEqual(['b', 'c']);
  }
  writeRoomViewPrefs('r', { visibleIds: [] });
  expect(opened({}, isStopped).view().visibleIds).toEqual(['b', 'a', 'c']);
  store.choose({ viewMode: 'tabs' });
  expect(view().splitActive).toBe(false);
  expect(opened().view().splitActive).toBe(false);
});

test('a room opens on the chat in which somebody worked, also after another has added a second agent', () => {
  const [a, b] = [agent('a'), agent('b')];
  const first = open();
  first.update({ agents: [a, agent('int', { kind: 'integrator' })], isLive: true });
  expect(first.view().splitActive).toBe(false);
  const looking = open();
  looking.update({ agents: [a, b], isLive: true });
  expect(looking.view().splitActive).toBe(true);
  first.store.choose({ isInUse: true });
  const { view, update, store } = open();
  update({ agents: [a, b], isLive: true });
  expect(view().splitActive).toBe(false);
  store.choose({ isInUse: true, laidOut: {} });
  expect(view().splitActive).toBe(true);
  const again = open();
  again.update({ agents: [a, b], isLive: true });
  expect(again.view().splitActive).toBe(true);
});

test('what others do to the agents moves no view and no pane; one’s own layout does', () => {
  const [a, b, c] = [agent('a'), agent('b'), agent('c')];
  const { view, update, store, turnTo } = open();
  // The offline copy may be old, until somebody works with it.
  update({ agents: [a] });
  update({ agents: [a, b], isLive: true });
  expect(view().splitActive).toBe(true);
  update({ agents: [a, b, c] });
  expect(view()).toMatchObject({ splitActive: true, visibleIds: ['a', 'b'] });
  update({ agents: [a, agent('b', { status: 'stopped' }), c] });
  expect(view()).toMatchObject({ splitActive: true, visibleIds: ['a', 'b'] });
  store.choose({ laidOut: {} });
  expect(view()).toMatchObject({ splitActive: true, visibleIds: ['a', 'c'] });
  turnTo('tile');
  expect(view().splitActive).toBe(false);
  turnTo('focus');
  expect(view().splitActive).toBe(true);

  const alone = open();
  alone.update({ agents: [a] });
  alone.store.choose({ isInUse: true });
  alone.update({ agents: [a, b], isLive: true });
  expect(alone.view().splitActive).toBe(false);
  alone.store.choose({ laidOut: {} });
  expect(alone.view()).toMatchObject({ splitActive: true, visibleIds: ['a', 'b'] });
});

test('rights follow the room’s record; without a role in it the owner is known by their id', () => {
  expect(open({ userId: 'owner' }).view()).toMatchObject({ myRole: 'owner', canManage: true, canPloveSelected: true });
  expect(open().view()).toMatchObject({ myRole: 'editor', canManage: false, showDriverControls: true });
  const viewer = open({ roomInfo: info({ myRole: 'viewer', myCanManage: true }) }).view();
  expect(viewer).toMatchObject({ canManage: true, canFlag: false, ploveLockReason: 'Viewers cannot plove agents' });

  const driver = open({ roomInfo: info({ controlMode: 'driver' }) });
  driver.update({ agents: [agent('a')], mySocketId: 's' });
  expect(driver.view().canPloveSelected).toBe(false);
  driver.update({ participants: [{ socketId: 's', userId: 'me', isDriver: true }] as never });
  expect(driver.view().canPloveSelected).toBe(true);
});

test('a review request concerns those it names, who raised it and who manages', () => {
  const ping = (id: string, more: Partial<ReviewPing>) =>
    ({ id, actorUserId: 'x', targets: [], ...more }) as ReviewPing;
  const openPings = [
    ping('all', { targets: 'everyone' }),
    ping('me', { targets: ['me'] }),
    ping('mine', { actorUserId: 'me' }),
    ping('other', { targets: ['other'] }),
  ];
  for (const [userId, expected] of [
    ['me', 3],
    ['owner', 4],
  ] as const) {
    const room = open({ userId });
    room.update({ openPings });
    expect(room.view().relevantPings).toHaveLength(expected);
  }
});

test('a tile counts what came after the room had loaded, but not older messages', () => {
  const { view, update, turnTo } = open({ variant: 'tile' });
  const messages = [5, 6].map((ts) => message(`m${ts}`, ts));
  update({ messages: messages.slice(0, 1) });
  update({ messages, isLive: true });
  expect(view().unreadCount).toBe(0);
  update({ messages: [message('m1', 1), ...messages, message('m7', 7)] });
  expect(view()).toMatchObject({ unreadCount: 1, attention: { label: 'New message' } });
  update({ messages: [...messages, message('m7', 7), message('mine', 8, { role: 'user', senderUserId: 'me' })] });
  expect(view()).toMatchObject({ unreadCount: 0, attention: null });
  update({ messages: [...messages, message('mine', 8, { role: 'user', senderUserId: 'me' }), message('m9', 9)] });
  expect(view().unreadCount).toBe(1);
  turnTo('focus');
  turnTo('tile');
  expect(view().unreadCount).toBe(0);
});

test('the integrator that has taken the place of a stopped one gets its pane', () => {
  const { view, update } = open();
  const integrators = [agent('old', { kind: 'integrator', status: 'stopped' }), agent('new', { kind: 'integrator' })];
  update({ agents: [agent('a'), agent('b'), ...integrators], statusByAgent: { new: 'running' } });
  expect(view().visibleIds).toEqual(['a', 'b', 'new']);
});

test('an archived room offers its host nothing that the server would refuse', () => {
  const { view, update } = open({ roomInfo: info({ status: 'archived', myRole: 'owner' }) });
  update({ agents: [agent('a', { status: 'stopped' })] });
  expect(view()).toMatchObject({
    ploveLockReason: 'This session is archived, so it can only be read.',
    canPloveSelected: false,
    canAddAgents: false,
    showDriverControls: false,
    canFlag: false,
    // Who may see it can still be changed.
    canManage: true,
  });
});
