// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { takesInput } from '../lib/takes-input';
import { installDesktop } from '../testing/desktop';

const calls: { answer: () => Promise<void>; fail: (error: Error) => Promise<void> }[] = [];
installDesktop({
  bootstrap: () =>
    new Promise((resolve, reject) => {
      calls.push({
        answer: () => act(async () => resolve({ auth: null })),
        fail: (error) => act(async () => reject(error)),
      });
    }),
});
vi.mock('./app', () => ({ App: () => <p>The app</p> }));
const { desktop } = await import('../api/platform');
const { Bootstrap } = await import('./bootstrap');

afterEach(cleanup);

test('a start that failed says why and can be tried again; the answer of a former try no longer counts', async () => {
  render(<Bootstrap asked={desktop.bootstrap()} answer={null} />);
  expect(screen.getByText('Starting Nuvra…')).toBeTruthy();
  await calls[0]!.fail(new Error('The settings are locked.'));
  expect(screen.getByText('Nuvra couldn’t start')).toBeTruthy();
  expect(screen.getByRole('alert').textContent).toContain('The settings are locked.');

  fireEvent.click(screen.getByText('Try again'));
  expect(screen.getByText('Starting Nuvra…')).toBeTruthy();
  await calls[1]!.fail(new Error(''));
  expect(screen.getByRole('alert').textContent).toContain('Could not start Nuvra');

  fireEvent.click(screen.getByText('Try again'));
  expect(takesInput.get()).toBe(false);
  await calls[2]!.answer();
  expect(takesInput.get()).toBe(true);
  expect(screen.getByText('The app').closest('[inert]')).toBe(null);
  expect(screen.queryByRole('status')).toBe(null);
});
