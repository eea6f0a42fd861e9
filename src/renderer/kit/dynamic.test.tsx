// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { TabErrorBoundary } from '../shell/tabs/tab-error-boundary';
import { dynamic } from './dynamic';

afterEach(cleanup);

test('two places share one load, and a failed one is asked for again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const loader = vi
    .fn<() => Promise<{ default: (props: { name: string }) => string }>>()
    .mockRejectedValueOnce(new Error('No scene'))
    .mockResolvedValue({ default: ({ name }) => `Scene of ${name}` });
  const Scene = dynamic(loader, { loading: () => 'Drawing…' });
  const view = (
    <TabErrorBoundary>
      <Scene name="one" />
      <Scene name="two" />
    </TabErrorBoundary>
  );

  const { container } = render(view);
  expect(container.textContent).toBe('Drawing…Drawing…');
  await act(async () => {});
  expect(screen.getByRole('alert').textContent).toContain('No scene');
  await act(async () => void fireEvent.click(screen.getByText('Try again')));
  expect(container.textContent).toBe('Scene of oneScene of two');
  expect(loader).toHaveBeenCalledTimes(2);
  vi.restoreAllMocks();
});

test('a screen that could not be loaded is asked for again, and once loaded it is there at once', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const load = vi
    .fn<() => Promise<() => string>>()
    .mockRejectedValueOnce(new Error('Failed to fetch the page'))
    .mockResolvedValue(() => 'The room');
  const Room = dynamic(load);
  const tab = (
    <TabErrorBoundary>
      <Room />
    </TabErrorBoundary>
  );
  await act(async () => void render(tab));
  expect(screen.getByRole('alert').textContent).toContain('Failed to fetch the page');
  await act(async () => void fireEvent.click(screen.getByText('Try again')));
  expect(screen.getByText('The room')).toBeTruthy();
  render(tab);
  expect(screen.getAllByText('The room')).toHaveLength(2);
  expect(load).toHaveBeenCalledTimes(2);
  vi.restoreAllMocks();
});
