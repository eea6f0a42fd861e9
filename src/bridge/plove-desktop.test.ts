import { expect, test, vi } from 'vitest';
import type { FromPage, ToPage } from '../common/bridge';
import { type LaunchConfig, ploveDesktop } from '../common/desktop';
import { openConnection } from './connection';

function bridge() {
  const sent: FromPage[] = [];
  const connection = openConnection((text) => sent.push(JSON.parse(text)));
  const receive = (message: ToPage) => connection.receive(JSON.stringify(message), true);
  return { sent, receive, desktop: ploveDesktop(connection, 'linux', {} as LaunchConfig) };
}

test('a callback hears its channel until it alone is removed, whatever the others do', () => {
  const { receive, desktop } = bridge();
  const reported = vi.fn();
  vi.stubGlobal('reportError', reported);
  const callback = vi.fn();
  desktop.onNavigate(() => {
    throw new Error('broken screen');
  });
  const removeFirst = desktop.onNavigate(callback);
  desktop.onNavigate(callback);
  receive({ type: 'push', channel: 'navigate', payload: '/a' });
  removeFirst();
  removeFirst();
  receive({ type: 'push', channel: 'navigate', payload: '/b' });
  receive({ type: 'push', channel: 'shortcut', payload: 'find' });
  expect(callback.mock.calls).toEqual([['/a'], ['/a'], ['/b']]);
  expect(reported).toHaveBeenCalledTimes(2);
  vi.unstubAllGlobals();
});

test('the host sees the arguments that the page gave and no others', () => {
  const { sent, desktop } = bridge();
  void desktop.openWindow();
  void desktop.offline.getChat('room', undefined);
  // As a button calls it.
  (desktop.closeWindow as (event: unknown) => void)({ type: 'click' });
  desktop.find.start('text', { forward: false });
  expect(sent.map((message) => 'args' in message && message.args)).toEqual([
    [],
    ['room'],
    [],
    [{ text: 'text', forward: false }],
  ]);
});

test('a message without its end spoils none but the next', () => {
  const heard: unknown[] = [];
  const connection = openConnection(() => {});
  connection.subscribe('navigate', (path) => heard.push(path));
  const push = JSON.stringify({ type: 'push', channel: 'navigate', payload: '/a' });
  connection.receive(push.slice(0, 20), false);
  expect(() => connection.receive(push, true)).toThrow();
  connection.receive(push, true);
  expect(heard).toEqual(['/a']);
});

test('answers find their question in any order', async () => {
  const { sent, receive, desktop } = bridge();
  const [first, second] = [desktop.isFullscreen(), desktop.offline.touchRoom('room')];
  const [{ id: firstId }, { id: secondId }] = sent as { id: number }[] as [{ id: number }, { id: number }];
  receive({ type: 'answer', id: secondId, error: 'No.' });
  receive({ type: 'answer', id: firstId, value: true });
  expect(await first).toBe(true);
  await expect(second).rejects.toThrow("Error invoking remote method 'offline:touch-room': Error: No.");
});
