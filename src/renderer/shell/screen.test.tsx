// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen as page, render } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { screen } from './screen';
import { TabErrorBoundary } from './tab-error-boundary';

afterEach(cleanup);

test('a screen that could not be loaded is asked for again, and once loaded it is there at once', async () => {
  // React logs errors that a boundary catches; this keeps the expected one out of the test's
  // output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const load = vi
    .fn<() => Promise<() => string>>()
    .mockRejectedValueOnce(new Error('Failed to fetch the page'))
    .mockResolvedValue(() => 'The room');
  // Created once for both renders, because the loaded page is remembered for each call of
  // `screen`.
  const Room = screen(load);
  const tab = (
    <TabErrorBoundary>
      <Room />
    </TabErrorBoundary>
  );
  await act(async () => void render(tab));
  expect(page.getByRole('alert').textContent).toContain('Failed to fetch the page');
  await act(async () => void fireEvent.click(page.getByText('Try again')));
  expect(page.getByText('The room')).toBeTruthy();
  // The second mount starts with the remembered page, so its text is there without waiting, and
  // `load` stays at two calls: the failed one and the retry.
  render(tab);
  expect(page.getAllByText('The room')).toHaveLength(2);
  expect(load).toHaveBeenCalledTimes(2);
  vi.restoreAllMocks();
});
