// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import type { RoomAgent, RoomInfo } from '../../../common/rooms';
import { installDesktop } from '../../testing/desktop';
import { agent, snapshot, startRoomServer } from '../../testing/room-server';

const server = await startRoomServer();
installDesktop({ launch: { serverUrl: server.url, webUrl: server.url } });
vi.mock('../../state/auth', () => ({ useAuth: () => ({ isSignedIn: true, user: { id: 'me' } }) }));
vi.mock('../../api/rooms', async (original) => ({ ...(await original<object>()), fetchRoomModels: async () => [] }));
const { TabNavContext } = await import('../../api/tab-nav');
const { setTokenGetter } = await import('../../api/token');
const { RoomProvider } = await import('../context/room-provider');
const { useRoomContext } = await import('../context/room-context');
const { SidePanel } = await import('./changes-panel');
setTokenGetter(async () => 'key');
afterAll(server.close);
afterEach(cleanup);

const Attention = () => <output>{useRoomContext().attention?.label}</output>;

function open(seat: Partial<RoomAgent>, roomId: string = seat.runtime!) {
  const agents = [agent('a', seat)];
  server.joined = (socket) => {
    socket.emit('room-snapshot', snapshot({ agents }));
    socket.once('request-diff', () => {
      socket.emit('error', 'The machine is offline.', 'request-diff');
      socket.on('request-diff', () => socket.emit('diff-update', '', 'a'));
    });
  };
  return render(inRoom(roomId, <SidePanel />));
}

const inRoom = (roomId: string, panels: ReactNode) => (
  <TabNavContext value={{ pathname: '/room/r', search: '' } as never}>
    <RoomProvider roomId={roomId} userName="Me" roomInfo={{ id: 'r' } as RoomInfo} onRoomInfo={() => {}}>
      <Attention />
      {panels}
    </RoomProvider>
  </TabNavContext>
);

test('changes that can’t be read are a failure of the panel, and not "No changes" or an error of the room', async () => {
  open({ runtime: 'local' });
  await vi.waitFor(() => screen.getByText('The machine is offline.'));
  expect(screen.queryByText('No changes')).toBeNull();
  expect(document.querySelector('output')!.textContent).toBe('');
  fireEvent.click(screen.getByRole('button', { name: 'Try again' }));
  await vi.waitFor(() => screen.getByText('No changes'));
});

test('the changes are the selected agent’s alone, and are read again after a lost connection', async () => {
  const patchOf = (file: string) =>
    `diff --git a/${file} b/${file}\n--- a/${file}\n+++ b/${file}\n@@ -1 +1 @@\n-a\n+b\n`;
  open({ runtime: 'local' }, 'two-agents');
  let own = '';
  server.joined = (socket) => {
    socket.emit('room-snapshot', snapshot({ agents: [agent('a'), agent('b')] }));
    socket.on('request-diff', () => {
      socket.emit('diff-update', own, 'a');
      socket.emit('diff-update', patchOf('theirs.ts'), 'b');
      socket.emit('agent-status', 'b', 'running', null);
    });
  };
  await vi.waitFor(() => screen.getByText('Running'));
  screen.getByText('No changes');

  own = patchOf('own.ts');
  server.drop();
  await vi.waitFor(() => screen.getByText('own.ts'));
});

test('an agent’s diff comes until the last panel that shows it is closed, and is read anew for the next', async () => {
  const heard: string[] = [];
  server.joined = (socket) => {
    socket.emit('room-snapshot', snapshot({ agents: [agent('a', { runtime: 'local' })] }));
    socket.onAny((event: string) => event.endsWith('-diff') && heard.push(event));
    socket.once('request-diff', () => socket.emit('diff-update', '', 'a'));
  };
  const panels = (...names: string[]) =>
    inRoom(
      'panels',
      names.map((name) => <SidePanel key={name} />),
    );
  const view = render(panels('one', 'two'));
  await vi.waitFor(() => expect(heard).toEqual(['request-diff', 'request-diff']));
  await vi.waitFor(() => expect(screen.getAllByText('No changes')).toHaveLength(2));
  view.rerender(panels('one'));
  view.rerender(panels('one', 'two'));
  await vi.waitFor(() => expect(heard).toHaveLength(3));
  view.rerender(panels());
  await vi.waitFor(() => expect(heard).toEqual([...Array(3).fill('request-diff'), 'hide-diff']));
  view.rerender(panels('one'));
  expect(screen.queryByText('No changes')).toBeNull();
});

test('a cloud run shows the selected agent’s own details', async () => {
  open({ runtime: 'cloud', startingRef: 'release', autoCreatePR: true });
  await vi.waitFor(() => screen.getByText('release'));
  screen.getByText('PR will appear when the agent opens one');
  screen.getByText('No repository (research / chat)');
});
