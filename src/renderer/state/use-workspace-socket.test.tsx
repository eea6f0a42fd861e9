// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { afterAll, expect, test, vi } from 'vitest';
import { TabActiveProvider } from '../lib/on-view';
import { installDesktop } from '../testing/desktop';
import { startRoomServer } from '../testing/room-server';

const server = await startRoomServer();
installDesktop({ launch: { serverUrl: server.url, webUrl: server.url } });
const { setTokenGetter } = await import('../api/token');
const { useWorkspaceSocket } = await import('./use-workspace-socket');
setTokenGetter(async () => 'key');
afterAll(server.close);

test('a screen loads again after a lost connection and on return, not as it opens', async () => {
  const connect = vi.fn();
  const updated = vi.fn();
  let active = true;
  const { rerender } = renderHook(() => useWorkspaceSocket('o', { connect, 'memory-updated': updated }), {
    wrapper: ({ children }) => <TabActiveProvider active={active}>{children}</TabActiveProvider>,
  });
  server.joined = (socket) => void socket.emit('memory-updated');
  await vi.waitFor(() => expect(updated).toHaveBeenCalledTimes(1));
  expect(connect).not.toHaveBeenCalled();

  server.drop();
  await vi.waitFor(() => expect(connect).toHaveBeenCalledTimes(1));

  active = false;
  act(() => rerender());
  active = true;
  act(() => rerender());
  await vi.waitFor(() => expect(connect).toHaveBeenCalledTimes(2));

  server.io.emit('recent-change' as 'memory-updated');
  await vi.waitFor(() => expect(connect).toHaveBeenCalledTimes(3));
});
