// @vitest-environment jsdom
import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';

const signOut = vi.fn(async () => {});
const status = vi.fn(async () => ({ state: 'connected', activeRuns: [{}] as object[] }));
installDesktop({ auth: { signOut, onChange: () => () => {} }, worker: { status } });
const { AuthProvider } = await import('../../state/auth');
const { LayerHost } = await import('../../kit/use-confirm');
const { holdPage } = await import('../../lib/leaving');
const { useSignOut } = await import('./use-sign-out');

const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));

const Leave = () => (
  <button type="button" onClick={useSignOut()}>
    Leave
  </button>
);

test('nobody ends their agents’ work by signing out without having been asked', async () => {
  const user = { id: 'u', email: 'a@example.com', name: 'Ann' };
  const signedIn = (
    <AuthProvider initial={{ token: 't', user }}>
      <Leave />
    </AuthProvider>
  );
  render(signedIn, { wrapper: LayerHost });
  await press('Leave');
  screen.getByText('This ends the work of 1 agent on this computer.');
  await press('Stay signed in');
  const release = holdPage({ lost: 'A file is on its way.' });
  await press('Leave');
  screen.getByText('A file is on its way. This ends the work of 1 agent on this computer.');
  await press('Stay signed in');
  release();
  expect(signOut).not.toHaveBeenCalled();

  status.mockResolvedValue({ state: 'connected', activeRuns: [] });
  await press('Leave');
  expect(signOut).toHaveBeenCalledOnce();
});
