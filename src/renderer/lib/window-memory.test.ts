// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { ownInWindow, remember, writeInWindow } from './window-memory';

test('a window that shows many sessions stays in its workspace, and forgets only what was shown longest ago', () => {
  remember('plove:selectedWorkspace', 'acme');
  // Forty rooms write two keys each, and each prefix up to the last colon is a kind with its own
  // limit of 30.
  for (let room = 1; room <= 40; room++) {
    writeInWindow(`plove:roomView:${room}`, 'its chat');
    writeInWindow(`plove-active-space:${room}`, 'its space');
  }
  expect(ownInWindow('plove:selectedWorkspace')).toBe('acme');
  const remembered = (room: number) => [
    ownInWindow(`plove:roomView:${room}`),
    ownInWindow(`plove-active-space:${room}`),
  ];
  // Of 40 rooms the last 30 stay, 11 to 40, so room 10 is the latest one forgotten.
  expect([10, 11, 40].map(remembered)).toEqual([
    [null, null],
    ['its chat', 'its space'],
    ['its chat', 'its space'],
  ]);
});
