// @vitest-environment jsdom
import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { TabNav } from '../../api/tab-nav';
import { installDesktop } from '../../testing/desktop';

// Static imports are evaluated before this call. The modules under test are therefore imported
// with `await` further down, after it.
installDesktop();
/**
 * `vi.mock` is moved above the imports, so its factory needs a function that already exists by
 * then; `vi.hoisted` moves this one up as well.
 */
const createOrg = vi.hoisted(() => vi.fn(async ({ name }: { name: string }) => ({ id: 'new', name })));
vi.mock('../../api/orgs', () => ({ createOrg }));

const { TabNavContext } = await import('../../api/tab-nav');
const { readSelectedWorkspace } = await import('../../api/workspace-scope');
const { scopeHandlerFor } = await import('../../state/scope-handlers');
const { RecordShell } = await import('./dashboard-shell');

test('"New team" on the page of a record makes the team there and then chooses it', async () => {
  const onSelectScope = vi.fn();
  render(
    <TabNavContext value={{ tabId: 't1' } as TabNav}>
      <RecordShell onSelectScope={onSelectScope}>An issue</RecordShell>
    </TabNavContext>,
  );
  // Calls the handler registered under the tab id from the context, without drawing whatever
  // offers “New team”.
  act(() => scopeHandlerFor('t1')!.onNewTeam());
  fireEvent.change(screen.getByLabelText('Team name'), { target: { value: 'Payments' } });
  // The async `act` lets the mocked request and the updates after it settle before anything is
  // checked.
  await act(async () => fireEvent.click(screen.getByRole('button', { name: 'Create team' })));

  expect(createOrg).toHaveBeenCalledExactlyOnceWith({ name: 'Payments' });
  expect(onSelectScope).toHaveBeenCalledExactlyOnceWith('new');
  // 'new' is the id that the mock returned, not the typed name.
  expect(readSelectedWorkspace()).toBe('new');
  expect(screen.queryByLabelText('Team name')).toBeNull();
});
