// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';

installDesktop();
const fetchOrgs = vi.hoisted(() => vi.fn());
vi.mock('../../api/orgs', () => ({ fetchOrgs }));

const { TabNavContext } = await import('../../api/tab-nav');
const { SessionComposeModal } = await import('./session-compose-modal');

afterEach(cleanup);

const open = () => {
  render(
    <TabNavContext value={{ tabId: 'tab', search: '' } as never}>
      <SessionComposeModal startingWorkspace="team" workspaceName="Gardeners" onClose={() => {}} />
    </TabNavContext>,
  );
  return screen.getByLabelText<HTMLSelectElement>('Workspace');
};

test('the choice names the workspace that the session will be made in, also without the list of them', async () => {
  fetchOrgs.mockRejectedValueOnce(new Error('The list is closed.'));
  const choice = open();
  await Promise.resolve();
  expect(choice.selectedOptions[0]?.text).toBe('Gardeners');
  cleanup();

  fetchOrgs.mockResolvedValueOnce([
    { id: 'own', name: 'Personal', isPersonal: true },
    { id: 'other', name: 'Sailors' },
  ]);
  const next = open();
  await vi.waitFor(() => expect(next.selectedOptions[0]?.text).toBe('Personal'));
  expect([...next.options].map(({ text }) => text)).toEqual(['Personal', 'Sailors']);
});
