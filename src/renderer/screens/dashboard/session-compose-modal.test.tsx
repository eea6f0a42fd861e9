// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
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

test('a session that was begun as a private or personal one is still that when its writer comes back', () => {
  fetchOrgs.mockReturnValue(new Promise(() => {}));
  open();
  fireEvent.click(screen.getByRole('radio', { name: /^Private/ }));
  fireEvent.change(screen.getByLabelText('Control mode'), { target: { value: 'host' } });
  fireEvent.change(screen.getByLabelText('Approval gates'), { target: { value: 'all' } });
  cleanup();
  open();
  expect(screen.getByRole<HTMLInputElement>('radio', { name: /^Private/ }).checked).toBe(true);
  const chosen = ['Control mode', 'Approval gates'].map((name) => screen.getByLabelText<HTMLSelectElement>(name).value);
  expect(chosen).toEqual(['host', 'all']);

  fireEvent.change(screen.getByLabelText('Workspace'), { target: { value: 'personal' } });
  cleanup();
  expect(open().value).toBe('personal');
});
