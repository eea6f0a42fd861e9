/*
 * Sends paths through `openInAppLink` and back through `pathInAppLink`, to pin down which pages a
 * link can open and what is left of its query.
 */
import { expect, test } from 'vitest';
import { openInAppLink, pathInAppLink } from './app-link';

// In the dashboard's second case `tab` decodes to `a&compose=1`, whose "&" and "=" fail the
// pattern for values, so only `org` stays.
test.each([
  ['/room/room_1', '/room/room_1'],
  ['/room/room_1/?addAgent=1&ping=ping_2#end', '/room/room_1?ping=ping_2'],
  ['/room/room_1?ping=a%26addAgent%3D1', '/room/room_1'],
  ['/room/room_1/agents/new', null],
  ['/room/..', null],
  ['/room/%2e%2e', null],
  ['/room/', null],
  ['/automations/auto_1?tab=runs&run=arun_2', '/automations/auto_1?tab=runs&run=arun_2'],
  ['/dashboard?compose=1&org=org_1&tab=a%26compose%3D1', '/dashboard?org=org_1'],
  ['/automations/auto_1/..', null],
  ['/invite/code', null],
  ['//example.com/room/room_1', null],
  ['https://example.com/room/room_1', null],
])('a link to %s opens %s', (path, opened) => {
  expect(pathInAppLink(openInAppLink(path))).toBe(opened);
});

// In turn: no link, no path, another host, another protocol.
test.each([undefined, 'nuvra://open', 'nuvra://auth?path=/room/a', 'https://open?path=/room/a'])(
  '%s opens nothing',
  (link) => expect(pathInAppLink(link)).toBeNull(),
);
