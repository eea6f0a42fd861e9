// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { installDesktop } from '../../testing/desktop';
import type { RoomView } from '../context/room-view';

installDesktop();
const { firstError } = await import('./composer-area');

test.each([
  ['a', 'Run claude login'],
  ['b', 'Out of credit'],
  ['c', ''],
])('when two agents have failed, the chat of %s says "%s"', (selectedAgentId, line) => {
  const view = {
    selectedAgentId,
    statusByAgent: { a: 'error', b: 'error' },
    errorByAgent: { a: 'Run `claude login`', b: 'Out of credit' },
    agentError: 'Out of credit',
    cursorSessionError: '',
  };
  expect(firstError(view as unknown as RoomView)).toBe(line);
});
