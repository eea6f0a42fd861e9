// @vitest-environment jsdom
import { cleanup, fireEvent, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { automation, trigger } from '../../../testing/automation-records';
import { installDesktop } from '../../../testing/desktop';
import { requests, serve } from '../../../testing/played-server';

installDesktop();
vi.mock('../../../api/request', async (original) => ({
  ...(await original<object>()),
  apiJson: (await import('../../../testing/played-server')).playedJson,
}));

const { alert, open, press, settle, type } = await import('../../../testing/screen-tab');
const { EventNotificationsPanel } = await import('./event-notifications-panel');

const RULES = 'GET /automations/event-notifications';
const openPanel = () => open(() => <EventNotificationsPanel orgId="team" canManage />, '/integrations');
const changes = () => requests.filter(([route]) => !route.startsWith('GET'));

beforeEach(() => {
  vi.useFakeTimers();
  requests.length = 0;
  serve('GET /automations/run-targets', { rooms: [{ id: 'room', name: 'Payouts', agents: [] }] });
  serve('GET /integrations/team/connections', { org: [], personal: [] });
  serve('GET /rooms/room/spaces', { spaces: [{ id: 'general', name: 'general' }] });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('a failed load is no empty list; a new rule needs an action and a trigger, and outlasts Escape', async () => {
  serve(RULES, new Error('Not now.'));
  await openPanel();
  expect([alert(), screen.queryByText('No event notifications yet')]).toEqual(['Not now.Try again', null]);
  serve(RULES, { rules: [] });
  await press('Try again');

  await press('New rule');
  await press('Create rule');
  expect(alert()).toBe('Add at least one notification action.');
  await press('Notify people');
  await press('Create rule');
  expect(alert()).toBe('Choose the integration to listen to.');
  fireEvent.keyDown(document.body, { key: 'Escape' });
  await settle();
  await press(/Manually/, 'radio');
  serve('POST /automations', {});
  await press('Create rule');
  expect(changes()).toMatchObject([
    [
      'POST /automations',
      { orgId: 'team', name: 'Event notification', notificationOnly: true, triggers: [{ kind: 'manual' }] },
    ],
  ]);
  expect(screen.queryByRole('dialog')).toBeNull();
});

test('a rule is saved with its trigger, on again, and unchanged where its space is gone; a failed delivery is tried again', async () => {
  const post = { type: 'space_post' as const, roomId: 'room', message: 'New' };
  serve(RULES, {
    rules: [
      { automation: automation({ actions: [{ ...post, spaceId: 'gone' }] }), triggers: [trigger({ enabled: false })] },
    ],
  });
  const failed = { id: 'd1', status: 'failed', channel: 'slack', attempts: 5, maxAttempts: 5, createdAt: 1 };
  serve('GET /automations/a1/deliveries', { deliveries: [failed] });
  for (const route of [
    'POST /automations/deliveries/d1/retry',
    'PATCH /automations/a1',
    'PATCH /automations/a1/triggers/t1',
  ]) {
    serve(route, {});
  }
  await openPanel();
  await press(/Triage.*Post in Payouts/);
  serve('GET /automations/a1/deliveries', { deliveries: [{ ...failed, status: 'sent' }] });
  await press('Retry');
  screen.getByText('sent');
  type('Name', ' ');
  await press('Save rule');
  expect(changes()).toEqual([
    ['POST /automations/deliveries/d1/retry', {}],
    ['PATCH /automations/a1', { timezone: expect.any(String), editedFrom: expect.any(Object) }],
    ['PATCH /automations/a1/triggers/t1', { enabled: true, editedFrom: expect.any(Object) }],
  ]);
});
