// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { RoomListItem } from '../../../common/rooms';
import { installDesktop } from '../../testing/desktop';

installDesktop();
const { paletteItems } = await import('./palette-items');
const { rankItems } = await import('./palette-ranking');

const room = (name: string, more: Partial<RoomListItem> = {}) =>
  ({ id: name, name, status: 'idle', workingAgents: 0, pendingApprovals: 0, seats: [], ...more }) as RoomListItem;
const items = paletteItems(
  [room('Swarm review', { workingAgents: 2 }), room('Issues triage'), room('Old', { status: 'archived' })],
  {
    openPage: () => {},
    newSessionHref: '/dashboard?compose=1',
    newSessionHint: 'Ctrl+N',
    theme: 'light',
    setTheme: () => {},
  },
);
const found = (text: string) => rankItems(items, text).map(({ label, group }) => `${group}: ${label}`);

test('an empty search lists actions, pages and the sessions that aren’t archived', () => {
  expect(found('  ')).toEqual([
    ...['New session', 'New issue', 'New swarm', 'Machines', 'Switch to dark theme'].map(
      (label) => `Actions: ${label}`,
    ),
    ...[
      'Teams',
      'Issues',
      'Swarms',
      'Automations',
      'New automation',
      'Pulse',
      'Wall',
      'Ardix',
      'Knowledge',
      'Skills',
    ].map((label) => `Go to: ${label}`),
    ...['New skill', 'New doc', 'Artifacts', 'Integrations', 'Settings', 'Machines', 'Notifications', 'Profile'].map(
      (label) => `Go to: ${label}`,
    ),
    'Go to: Preferences',
    'Sessions: Swarm review',
    'Sessions: Issues triage',
  ]);
  expect(items.find(({ label }) => label === 'Swarm review')?.hint).toBe('2 working');
});

test.each([
  ['sw', ['Actions: Switch to dark theme', 'Go to: Swarms', 'Sessions: Swarm review', 'Actions: New swarm']],
  ['set', ['Go to: Settings', 'Sessions: Issues triage']],
  ['ISS ', ['Go to: Issues', 'Sessions: Issues triage', 'Actions: New issue']],
  ['ma', ['Actions: Machines', 'Go to: Machines', 'Go to: Automations', 'Go to: New automation']],
])('%s finds the best first', (text, labels) => {
  expect(found(text).slice(0, labels.length)).toEqual(labels);
});
