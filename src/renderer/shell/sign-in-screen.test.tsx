// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../testing/desktop';

const switchToOwnServer = vi.fn(async () => {});
/**
 * Stays a no-op until a screen is rendered and its effect subscribes; from then on it reaches into
 * that screen.
 */
let pushError: (message: string) => void = () => {};
const signIn = vi.fn(async () => {});
const desktop = installDesktop({
  switchToOwnServer,
  auth: {
    signIn,
    onError: (callback: typeof pushError) => {
      pushError = callback;
    },
  },
});
/**
 * Imported only after installDesktop has run: a static import would be hoisted above that call.
 */
const { SignInScreen } = await import('./sign-in-screen');

afterEach(cleanup);
/**
 * The async act lets the promise behind the click settle, so the next line already sees the new
 * label or the alert.
 */
const press = (name: RegExp) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));

test('the browser can be opened again while waiting, and what went wrong is said', async () => {
  render(<SignInScreen />);
  await press(/Continue in browser/);
  await press(/Waiting for your browser/);
  await press(/Open it again/);
  // One call for each press: the main button, the same button under its waiting label, then the
  // small one.
  expect(signIn).toHaveBeenCalledTimes(3);

  signIn.mockRejectedValueOnce(new Error("Error invoking remote method 'auth:sign-in': Error: No browser found."));
  await press(/Open it again/);
  expect(screen.getByRole('alert').textContent).toBe('No browser found.');
  // A failed second opening adds the alert but leaves the waiting state from the earlier success.
  expect(screen.getByText(/Waiting for your browser/)).toBeTruthy();

  act(() => pushError('That sign-in link has expired. Try signing in again.'));
  expect(screen.getByRole('alert').textContent).toContain('expired');
  await press(/Continue in browser/);
  expect(screen.queryByRole('alert')).toBe(null);
});

test('a double click opens one tab', async () => {
  // The mock is shared with the test above, whose calls would count here too.
  signIn.mockClear();
  render(<SignInScreen />);
  await userEvent.dblClick(screen.getByRole('button', { name: /Continue in browser/ }));
  expect(signIn).toHaveBeenCalledOnce();
  await userEvent.dblClick(screen.getByRole('button', { name: /Open it again/ }));
  // Counted on from the first double click: one call there, one here.
  expect(signIn).toHaveBeenCalledTimes(2);
});

test('another server than this computer’s own is named, with the way back', async () => {
  render(<SignInScreen />);
  expect(screen.queryByText('127.0.0.1:1')).toBe(null);
  cleanup();
  // Changed in place and never put back, so any test added below would also start on the foreign
  // server.
  Object.assign(desktop.launch, { serverUrl: 'https://team.example.com', isOwnServer: false });
  render(<SignInScreen />);
  expect(screen.getByText('team.example.com')).toBeTruthy();
  await press(/this computer’s own server/);
  expect(switchToOwnServer).toHaveBeenCalled();
});
