import { expect, test } from 'vitest';
import { openInAppLink, roomInAppLink } from './room-link';

test.each([
  ['/room/room_1', '/room/room_1'],
  ['/room/room_1/?addAgent=1&ping=ping_2#end', '/room/room_1?ping=ping_2'],
  ['/room/room_1?ping=a%26addAgent%3D1', '/room/room_1'],
  ['/room/room_1/agents/new', null],
  ['/room/..', null],
  ['/room/%2e%2e', null],
  ['/room/', null],
  ['/invite/code', null],
  ['//example.com/room/room_1', null],
  ['https://example.com/room/room_1', null],
])('a link to %s opens %s', (path, opened) => {
  expect(roomInAppLink(openInAppLink(path))).toBe(opened);
});

test.each([undefined, 'nuvra://open', 'nuvra://auth?path=/room/a', 'https://open?path=/room/a'])(
  '%s opens nothing',
  (link) => expect(roomInAppLink(link)).toBeNull(),
);
