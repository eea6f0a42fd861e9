// @vitest-environment jsdom
import { act, render, screen } from '@testing-library/react';
import { useSyncExternalStore } from 'react';
import { afterAll, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';
import { message, snapshot, startRoomServer } from '../../testing/room-server';

/**
 * The order of this setup matters: the desktop's launch data carries `server.url`, so the server
 * has to listen first. The modules under test are imported with `await import` further down, so
 * they load only after the desktop is installed.
 */
const server = await startRoomServer();
installDesktop({ launch: { serverUrl: server.url, webUrl: server.url } });
/**
 * `vi.mock` calls are moved above the other statements, so what their factories refer to has to be
 * created through `vi.hoisted`.
 */
const hardNavigate = vi.hoisted(() => vi.fn());
const { reloadOrgs } = vi.hoisted(() => ({ reloadOrgs: vi.fn(async () => []) }));
vi.mock('../../state/orgs-store', () => ({ reloadOrgs }));
vi.mock('../../navigation/router', () => ({ useHardNavigate: () => hardNavigate }));
vi.mock('../../state/auth', () => ({ useAuth: () => ({ isSignedIn: true }) }));
const { setTokenGetter } = await import('../../api/token');
const { Toasts } = await import('../../kit/toast');
const { liveRoom } = await import('./live-room');
const { useSocket } = await import('./use-socket');
setTokenGetter(async () => 'key');
afterAll(server.close);

/**
 * Counts renders for the whole module. Both components add to it while they draw, so an extra
 * redraw anywhere makes the exact numbers below fail.
 */
const drawn = { page: 0, errors: 0 };
function Errors({ onKicked }: { onKicked?: (reason?: string) => void }) {
  drawn.errors += 1;
  const room = useSocket('r', 'Owner', { onKicked });
  return <p>{useSyncExternalStore(room.subscribe, () => room.getState().agentError)}</p>;
}
function Page() {
  drawn.page += 1;
  const room = useSocket('r', 'Owner');
  return useSyncExternalStore(room.subscribe, () => room.getState().messages).map(({ id, content }) => (
    <p key={id}>{content}</p>
  ));
}

test('a view draws what it reads and nothing else, hears of an unanswered request, and leaves when the person is put out', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  server.joined = (socket) => void socket.emit('room-snapshot', snapshot({ messages: [message('Hello', 1)] }));
  const onKicked = vi.fn();
  render(
    <>
      <Page />
      <Errors onKicked={onKicked} />
      <Toasts />
    </>,
  );
  await screen.findByText('Hello');
  // `Page` drew once without messages and once with "Hello". `Errors` reads only `agentError`,
  // which the snapshot left alone, so it stays at 1.
  expect(drawn).toEqual({ page: 2, errors: 1 });
  expect(server.handshakes).toHaveLength(1);

  await act(async () => void server.io.emit('agent-status', 'error', 'This agent is busy.'));
  await screen.findByText('This agent is busy.');
  expect(drawn).toEqual({ page: 2, errors: 2 });

  server.io.emit('drive-request-expired');
  await screen.findByText('Nobody answered your request for control.');

  server.io.emit('kicked');
  // The event carries no reason, hence `undefined`. The mock returns `undefined` rather than
  // `false`, so `Errors` doesn't navigate. `Page` passes no `onKicked` and does, which makes
  // exactly one navigation.
  await vi.waitFor(() => expect(onKicked).toHaveBeenCalledWith(undefined));
  expect(hardNavigate).toHaveBeenCalledExactlyOnceWith('/dashboard?notice=Left%20session');
  expect(reloadOrgs).toHaveBeenCalled();
});

test('a tab that comes back keeps the room’s state, unless it was reloaded', async () => {
  const room = liveRoom('reloaded');
  const enter = (reloadKey: number) => room.enter('Owner', () => {}, { tabId: 't', reloadKey });
  const leave = enter(0);
  await vi.waitFor(() => expect(room.getState().isLive).toBe(true));
  leave();
  // Enters and leaves at once with the same `tabId` and `reloadKey`: the state has to survive
  // that.
  enter(0)();
  expect(room.getState().isLive).toBe(true);
  // A higher `reloadKey` drops the state synchronously, so `isLive` is false until the server has
  // answered again.
  const leaveAgain = enter(1);
  expect(room.getState().isLive).toBe(false);
  await vi.waitFor(() => expect(room.getState().isLive).toBe(true));
  leaveAgain();
});
