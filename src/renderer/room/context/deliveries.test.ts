// @vitest-environment jsdom
// biome-ignore lint/correctness/noNodejsModules: tests run in Node
import { EventEmitter } from 'node:events';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ChatMessage } from '../../../common/chat';
import { message, snapshot } from '../../testing/room-server';
import type { RoomSocket } from '../live/room-socket';
import { deliveriesOver } from './deliveries';

const line = () => Object.assign(new EventEmitter(), { id: 'first', connected: true });
const said = (text: string, ts: number, more: Partial<ChatMessage> = {}) =>
  message(text, ts, { role: 'user', senderUserId: 'me', agentId: 'a', ...more });
const to = (agentId: string, text: string) => ({ agentId, text, extras: {} });

let cut: () => void;
const release = vi.fn();
const follower = (socket: ReturnType<typeof line>) =>
  deliveriesOver(socket as unknown as RoomSocket, 'me', (onCut) => {
    cut = onCut;
    return release;
  });
beforeEach(() => release.mockClear());

test.each<[string, (socket: ReturnType<typeof line>) => void, boolean]>([
  ['the room shows it', (socket) => socket.emit('chat-message', said('Go', 5)), false],
  ['the server refuses it', (socket) => socket.emit('error', 'Busy'), true],
  ['the window closes before anybody knows', () => window.dispatchEvent(new Event('pagehide')), true],
  ['the person signs out before anybody knows', () => cut(), true],
  ['the server refuses something else', (socket) => socket.emit('error', 'No', 'ack-review'), false],
  [
    'the line is lost after it arrived',
    (socket) => {
      socket.id = 'second';
      socket.emit('room-snapshot', snapshot({ messages: [said('Go', 3), said('Go', 5)] }));
    },
    false,
  ],
  [
    'the line is lost before it arrived',
    (socket) => {
      socket.id = 'second';
      // The same words stood there before, and somebody else says them too.
      const messages = [said('Go', 3), said('Go', 5, { senderUserId: 'other' })];
      socket.emit('room-snapshot', snapshot({ messages }));
    },
    true,
  ],
])('a text comes back only when it is lost: %s', (_, happens, comesBack) => {
  const socket = line();
  const giveBack = vi.fn();
  follower(socket).follow([to('a', 'Go')], 4, giveBack);
  happens(socket);
  expect(giveBack.mock.calls.map(([lost]) => lost)).toEqual(comesBack ? [[to('a', 'Go')]] : []);
});

test('what waited for a line is on its way once there is one; of a hand-off only the rest comes back', () => {
  const socket = line();
  socket.connected = false;
  const giveBack = vi.fn();
  const deliveries = follower(socket);
  deliveries.follow([to('a', 'Go'), to('b', 'Go')], 0, giveBack);
  socket.id = 'second';
  socket.emit('room-snapshot', snapshot());
  socket.emit('error', 'a is busy', 'plove-message');
  expect(giveBack).not.toHaveBeenCalled();
  socket.emit('chat-message', said('Go', 1, { agentId: 'b' }));
  expect(giveBack).toHaveBeenCalledExactlyOnceWith([to('a', 'Go')], new Error('a is busy'));
  expect(socket.eventNames()).toEqual([]);
  expect(release).toHaveBeenCalledOnce();
});
