// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { RoomInfo } from '../../../common/rooms';
import { installDesktop } from '../../testing/desktop';
import { listedRoom, workingSeat } from '../../testing/listed-room';

const remembered = vi.fn(async (): Promise<object[]> => []);
const saveRooms = vi.fn(async () => {});
const desktop = installDesktop({ offline: { listRooms: remembered, saveRooms } as never });
const [fetchRooms, fetchOrgs] = vi.hoisted(() => [vi.fn(), vi.fn(async (): Promise<object[]> => [])] as const);
vi.mock('../../api/rooms', () => ({ fetchRooms, archiveRoom: async () => {} }));
vi.mock('../../api/orgs', () => ({ fetchOrgs, fetchJoinableOrgs: async () => [] }));

const { TabNavContext } = await import('../../api/tab-nav');
const { Refusal } = await import('../../api/request');
const { LayerHost } = await import('../../kit/use-confirm');
const { rightsIn } = await import('../../room/context/room-view');
const { rememberTeam } = await import('../../state/recent-teams');
const { getRoomSnapshot, rememberRoomSnapshot } = await import('../../state/room-snapshots');
const { scopeHandlerFor } = await import('../../state/scope-handlers');
const { clearSessions, refreshSessions } = await import('../../state/sessions-store');
const { SessionsDashboard } = await import('./sessions-dashboard');

afterEach(() => {
  cleanup();
  localStorage.clear();
});

function open(search: string, history = {}) {
  const navigate = vi.fn();
  render(
    <TabNavContext value={{ tabId: 't', pathname: '/dashboard', search, navigate, ...history } as never}>
      <SessionsDashboard />
    </TabNavContext>,
    { wrapper: LayerHost },
  );
  return navigate;
}

it('opens no session while a team is being named, and never an archived one', async () => {
  let answer = (_: unknown) => {};
  fetchRooms.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const navigate = open('');
  act(() => scopeHandlerFor('t')!.onNewTeam());
  await act(async () => answer([listedRoom('old', { status: 'archived' }), listedRoom('a', { status: 'stopped' })]));
  expect(navigate).not.toHaveBeenCalled();
  fireEvent.click(screen.getByRole('button', { name: 'Cancel' }));
  expect(navigate).toHaveBeenCalledExactlyOnceWith('/room/a', { replace: true });
});

it('doesn’t go by what it remembers where the session was archived since', async () => {
  fetchRooms.mockResolvedValue([listedRoom('b')]);
  await refreshSessions('team');
  let answer = (_: unknown) => {};
  fetchRooms.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  remembered.mockResolvedValueOnce([listedRoom('a'), listedRoom('b')]);
  const navigate = await act(async () => open('?org=team'));
  expect(navigate).not.toHaveBeenCalled();
  await act(async () => answer([listedRoom('a', { status: 'archived' }), listedRoom('b')]));
  expect(navigate).toHaveBeenCalledExactlyOnceWith('/room/b', { replace: true });
  clearSessions();
});

it('leads to a session that was opened since the list was last on view', async () => {
  fetchRooms.mockResolvedValue([listedRoom('a')]);
  await act(async () => open('?all=1&org=team'));
  cleanup();
  fetchRooms.mockReturnValue(new Promise(() => {}));
  remembered.mockResolvedValueOnce([listedRoom('new'), listedRoom('a')]);
  rememberTeam('new');
  const navigate = await act(async () => open('?org=team'));
  expect(navigate).toHaveBeenCalledExactlyOnceWith('/room/new', { replace: true });
});

it('remembers no session that was archived here a moment ago', async () => {
  fetchRooms.mockResolvedValue([listedRoom('a', { myCanManage: true }), listedRoom('b')]);
  await act(async () => open('?all=1&org=team'));
  fireEvent.click(screen.getByRole('button', { name: 'Archive a' }));
  fireEvent.click(await screen.findByRole('button', { name: 'Archive' }));
  await vi.waitFor(() => expect(saveRooms).toHaveBeenLastCalledWith([expect.objectContaining({ id: 'b' })], 'team'));
});

it.each([
  ['?compose=1', 'back'],
  ['?newTeam=1', 'back'],
  ['?all=1&compose=1', 'the list'],
])('giving up the dialog of %s leads to %s', async (search, place) => {
  fetchRooms.mockResolvedValue([listedRoom('a')]);
  const back = vi.fn();
  const navigate = await act(async () => open(search, { canGoBack: true, back }));
  navigate.mockClear();
  fireEvent.click(screen.getByRole('button', { name: 'Cancel' }));
  expect(back).toHaveBeenCalledTimes(place === 'back' ? 1 : 0);
  expect(navigate.mock.calls).toEqual(place === 'back' ? [] : [['/dashboard?all=1', { replace: true }]]);
});

it('says where a direct message is read while there is no session', async () => {
  fetchRooms.mockResolvedValue([]);
  const navigate = await act(async () => open('?org=team&dm=ann'));
  screen.getByText('Direct messages are read in a session. Open or create one.');
  expect(navigate).not.toHaveBeenCalled();
});

it('says where one’s own sessions are after a change of the server', async () => {
  fetchRooms.mockResolvedValue([]);
  await act(async () => open('?org=team'));
  expect(screen.queryByText(/own server/)).toBeNull();
  cleanup();
  Object.assign(desktop.launch, { hasLeftOwnServer: true });
  await act(async () => open('?org=team'));
  screen.getByText(/What you made before is still on this computer’s own server/);
  fireEvent.click(screen.getByRole('button', { name: 'Go back there' }));
  await vi.waitFor(() => expect(desktop.switchToOwnServer).toHaveBeenCalled());
  Object.assign(desktop.launch, { hasLeftOwnServer: false });
});

it('shows a failed load as a failure', async () => {
  fetchRooms.mockRejectedValue(new Error('Failed to fetch rooms'));
  open('');
  await vi.waitFor(() => screen.getByRole('button', { name: 'Try again' }));
  expect(screen.queryByText('No sessions')).toBeNull();
});

it('lays the list over a prefetched record, and gives no rights by the list alone', async () => {
  rememberRoomSnapshot({ id: 'full', name: 'Former', myRole: 'owner' } as RoomInfo);
  const seats = [workingSeat('a'), workingSeat('b'), { ...workingSeat('c'), kind: 'integrator' as const }];
  fetchRooms.mockResolvedValue([listedRoom('full', { seats }), listedRoom('bare', { myCanManage: true })]);
  open('?all=1');
  await vi.waitFor(() => screen.getByText('bare'));
  expect(getRoomSnapshot('full')).toMatchObject({ name: 'full', myRole: 'owner' });
  expect(rightsIn(getRoomSnapshot('full')).canManage).toBe(true);
  rememberRoomSnapshot({ id: 'full', name: 'Newer' } as RoomInfo);
  expect(getRoomSnapshot('full')).toEqual({ id: 'full', name: 'Newer', agentCount: 2 });
  expect(rightsIn(getRoomSnapshot('bare'))).toMatchObject({
    canManage: false,
    canFlag: false,
    showDriverControls: false,
  });
});

it('turns to the person’s own sessions when they are put out of the team', async () => {
  const personal = { id: 'pers_me', name: 'Me', isPersonal: true };
  let refuse = (_: unknown) => {};
  const refused = new Promise((_, reject) => (refuse = reject));
  fetchRooms.mockImplementation(async ({ orgId }) => (orgId === 'team' ? refused : [listedRoom('mine')]));
  fetchOrgs.mockResolvedValue([personal, { id: 'team', name: 'Team' }]);
  await act(async () => open('?all=1&org=team'));
  fetchOrgs.mockResolvedValue([personal]);
  await act(async () => refuse(new Refusal('Failed to fetch rooms', 404)));
  await vi.waitFor(() => screen.getByText('mine'));
});
