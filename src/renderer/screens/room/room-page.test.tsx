// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RoomInfo } from '../../../common/rooms';
import type { Org } from '../../../common/workspaces';
import { installDesktop } from '../../testing/desktop';

const copy = vi.hoisted(() => ({ room: null as unknown }));
installDesktop({ offline: { getRoom: async () => copy.room, touchRoom: async () => {}, saveRooms: async () => {} } });
vi.mock('../../state/auth', () => ({ useAuth: () => ({ user: { id: 'me', name: 'Me' } }) }));
// The live room has tests of its own.
let kick: ((reason?: string) => unknown) | undefined;
vi.mock('../../room/context/room-provider', () => ({
  RoomProvider: ({ roomInfo, onKicked }: { roomInfo: RoomInfo; onKicked?: () => void }) => {
    kick = onKicked;
    return <h1>{roomInfo.name}</h1>;
  },
}));
vi.mock('../../room/pane/room-chat-pane', () => ({ RoomChatPane: () => null }));

const { TabNavContext } = await import('../../api/tab-nav');
const { clearRoomSnapshots, rememberRoomSnapshot } = await import('../../state/room-snapshots');
const { setOrgs } = await import('../../state/orgs-store');
const { readRecentTeams, rememberTeam } = await import('../../state/recent-teams');
const { changeRoomDraft, clearRoomDraft, draftKey } = await import('../../room/context/drafts');
const { RoomPage } = await import('./room-page');

const room = (name: string) => ({ id: 'r', name }) as RoomInfo;
const answers: (() => Promise<Response>)[] = [];
const json =
  (body: object, status = 200) =>
  async () =>
    Response.json(body, { status });
const unreachable = () => Promise.reject(new TypeError('Failed to fetch'));

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', () => answers.shift()?.() ?? new Promise(() => {}));
  rememberTeam('r');
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  clearRoomSnapshots();
  answers.length = 0;
  copy.room = null;
});

async function open() {
  const nav = { params: { id: 'r' }, pathname: '/room/r', search: '' };
  render(
    <TabNavContext value={nav as never}>
      <RoomPage />
    </TabNavContext>,
  );
  await act(() => vi.advanceTimersByTimeAsync(1000));
}

test.each([403, 404])('a room that answers %i shows its error page, not what was kept of it', async (status) => {
  copy.room = room('Copy');
  rememberRoomSnapshot(room('Known'));
  answers.push(json({ error: 'No.' }, status), json(room('Let in')));
  await open();
  expect(screen.getByRole('alert').textContent).toBe('Team not found or you can’t join it');
  expect(screen.queryByRole('heading')).toBeNull();
  expect(readRecentTeams()).toEqual([]);

  fireEvent.click(screen.getByRole('button', { name: 'Try again' }));
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect(screen.getByRole('heading').textContent).toBe('Let in');
  expect(readRecentTeams()).toEqual(['r']);
});

test('without the server a room opens from its copy, and by itself once the server is back', async () => {
  copy.room = room('Copy');
  answers.push(unreachable, json({}, 503), json(room('New')));
  await open();
  expect(screen.getByRole('heading').textContent).toBe('Copy');
  await act(() => vi.advanceTimersByTimeAsync(11_000));
  expect(screen.getByRole('heading').textContent).toBe('New');
});

test('without the server and a copy there is a sentence until the next try succeeds', async () => {
  answers.push(unreachable, json(room('New')));
  await open();
  expect(screen.getByRole('alert').textContent).toBe('The server couldn’t be reached.');
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(screen.getByRole('heading').textContent).toBe('New');
});

test('a connection that is refused before the request shows the same error page', async () => {
  copy.room = room('Copy');
  await open();
  act(() => kick?.('This session isn’t open to you.'));
  expect(screen.getByRole('alert').textContent).toBe('Team not found or you can’t join it');
});

test('who is put out of a room while they write in it keeps their words, and is told', async () => {
  answers.push(json({ ...room('Team'), orgId: 'own' }));
  await open();
  expect(kick?.('You were removed from the session')).toBe(false);
  changeRoomDraft(draftKey('me', 'r', 'space'), () => ({ text: 'Half a thought' }));
  changeRoomDraft(draftKey('me', 'own', 'dm:ann'), () => ({ text: 'Dear Ann' }));
  act(() => void kick?.('You were removed from the session'));
  expect(screen.getByRole('alert').textContent).toBe('You were removed from the session');
  const written = screen.getAllByRole('region', { name: 'What you wrote' }).map(({ textContent }) => textContent);
  expect(written).toEqual([expect.stringContaining('Half a thought'), expect.stringContaining('Dear Ann')]);
  clearRoomDraft(draftKey('me', 'own', 'dm:ann'));
});

test('an unsent direct message to somebody of a lost team can still be read there', async () => {
  for (const team of ['lost', 'kept']) {
    changeRoomDraft(draftKey('me', team, 'dm:ann'), () => ({ text: `For Ann, in the ${team} team` }));
  }
  answers.push(json({ error: 'No.' }, 404));
  await open();
  expect(screen.queryByRole('region', { name: 'What you wrote' })).toBeNull();
  act(() => setOrgs([{ id: 'own' }, { id: 'kept' }] as Org[]));
  const written = screen.getAllByRole('region', { name: 'What you wrote' });
  expect(written.map(({ textContent }) => textContent)).toEqual([expect.stringContaining('the lost team')]);
});
