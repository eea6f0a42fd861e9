// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../desktop.test-kit';

installDesktop();
const fetchOrgs = vi.hoisted(() => vi.fn());
vi.mock('../../api/orgs', () => ({ fetchOrgs }));

const { TabNavContext } = await import('../../api/tab-nav');
const { reloadOrgs } = await import('../../shell/orgs-store');
const { SessionComposeModal } = await import('./session-compose-modal');

afterEach(cleanup);

test('the choice shows the workspace that the session will be made in, also while the list of them is missing', async () => {
  fetchOrgs.mockRejectedValueOnce(new Error('The list is closed.'));
  render(
    <TabNavContext value={{ tabId: 'tab', search: '' } as never}>
      <SessionComposeModal startingWorkspace="team" onClose={() => {}} />
    </TabNavContext>,
  );
  await screen.findByText('The list is closed.');
  const choice = screen.getByLabelText<HTMLSelectElement>('Workspace');
  const offered = () => [...choice.options].map(({ text }) => text);
  expect(choice.value).toBe('team');

  fetchOrgs.mockResolvedValue([
    { id: 'pers_1', name: 'Personal', isPersonal: true },
    { id: 'team', name: 'Gardeners', isPersonal: false },
  ]);
  await act(reloadOrgs);
  expect(offered()).toEqual(['Personal', 'Gardeners']);
  expect(choice.value).toBe('team');
  expect(screen.queryByText('The list is closed.')).toBeNull();

  fetchOrgs.mockResolvedValue([{ id: 'pers_1', name: 'Personal', isPersonal: true }]);
  await act(reloadOrgs);
  expect(choice.value).toBe('personal');
});
