// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { installDesktop } from '../testing/desktop';

installDesktop();
/**
 * Loaded after `installDesktop`, since a static import would run before it.
 */
const { matchRoute, NOT_FOUND, ROUTES } = await import('./routes');

// Extra slashes are ignored, while upper and lower case matter. Parameters are decoded only after
// the path is split, so `%2F` stays within one part, and a lone `%` that can't be decoded is kept
// as it is.
test.each<[string, string, Record<string, string>]>([
  ['/issues/new', '/issues/new', {}],
  ['/issues/42/pr', '/issues/:id/pr', { id: '42' }],
  ['/automations/new/', '/automations/new', {}],
  ['/skills/new', '/skills/new', {}],
  ['//room//a%20b', '/room/:id', { id: 'a b' }],
  ['/room/100%', '/room/:id', { id: '100%' }],
  ['/room/%2Fdashboard', '/room/:id', { id: '/dashboard' }],
  ['/invite/x1', '/invite/:code', { code: 'x1' }],
  ['/', '/', {}],
  ['/room/', NOT_FOUND.pattern, {}],
  ['/Dashboard', NOT_FOUND.pattern, {}],
  ['/issues/1/2/3', NOT_FOUND.pattern, {}],
])('%s shows %s', (pathname, pattern, params) => {
  const match = matchRoute(pathname);
  expect({ pattern: match.route.pattern, params: match.params }).toEqual({ pattern, params });
});

test('every redirect leads to a page', () => {
  const targets = ROUTES.flatMap(({ redirect }) => redirect ?? []);
  // A fixed count keeps the loop below from passing on an empty list.
  expect(targets).toHaveLength(7);
  // A redirect has no component, so one that leads to another redirect fails here.
  for (const target of targets) expect(matchRoute(target).route.component).toBeDefined();
});
