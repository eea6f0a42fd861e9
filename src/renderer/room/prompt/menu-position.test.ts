// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { menuPosition } from './menu-position';

test('a menu opens where there is room and stays in the window', () => {
  Object.assign(window, { innerWidth: 1000, innerHeight: 700 });
  const at = (left: number, top: number) => menuPosition({ left, top, bottom: top + 32 }, 260, 360);
  expect(at(40, 640)).toMatchObject({ left: 40, bottom: 68, maxHeight: 360 });
  expect(at(900, 20)).toMatchObject({ left: 732, top: 60, maxHeight: 360 });
  expect(at(-50, 150)).toMatchObject({ left: 8, bottom: 558, maxHeight: 142 });
  window.innerHeight = 120;
  expect(at(40, 40)).toMatchObject({ top: 80, maxHeight: 96 });
});
