// @vitest-environment jsdom
import { cleanup } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';
import { listedRoom } from '../../testing/listed-room';
import { serve } from '../../testing/played-server';

installDesktop();
vi.mock('../../api/request', async (original) => ({
  ...(await original<object>()),
  apiJson: (await import('../../testing/played-server')).playedJson,
}));
vi.mock('../../state/auth', () => ({ useAuth: () => ({ user: { id: 'me' } }) }));

const { open, press, type } = await import('../../testing/screen-tab');
const { DocCreateScreen } = await import('./doc-create-screen');

test('a doc for one room never goes to the whole team because the rooms can’t be listed', async () => {
  vi.useFakeTimers();
  serve('GET /orgs', { orgs: [{ id: 'team', name: 'Team', role: 'member' }] });
  serve('GET /rooms', [listedRoom('board')]);
  await open(DocCreateScreen, '/artifacts/new?org=team');
  type('Room (optional)', 'board');
  type('Title', 'Salaries');
  type('Content', 'For the board');
  cleanup();
  serve('GET /rooms', new Error('No network.'));
  await open(DocCreateScreen, '/artifacts/new?org=team');
  const toTeam = serve('POST /docs', {});
  const toRoom = serve('POST /rooms/board/docs', { doc: { id: 'd' } });
  await press('Create doc');
  expect([toTeam.mock.calls.length, toRoom.mock.calls.length]).toEqual([0, 1]);
});
