// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useCloudBackends } from './use-cloud-backends';

/**
 * `vi.mock` is moved above the imports, so the function that its factory uses must be created just
 * as early.
 */
const fetchAgentBackends = vi.hoisted(() => vi.fn());
vi.mock('../../api/github', () => ({ fetchAgentBackends }));

test('backends that couldn’t be loaded are asked for until the server answers, and then no more', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Ten seconds are longer than the hook's retry interval of three, so a retry falls within each
  // wait.
  const wait = () => act(() => vi.advanceTimersByTimeAsync(10_000));
  fetchAgentBackends.mockRejectedValue(new Error('The server is away.'));
  const { result, unmount } = renderHook(() => useCloudBackends('team'));
  await wait();
  expect(result.current).toEqual({ options: null, error: 'The server is away.' });

  fetchAgentBackends.mockResolvedValue([{ backend: 'codex' }]);
  await wait();
  expect(result.current).toEqual({ options: [{ backend: 'codex' }], error: '' });
  // Forgets the earlier calls, so that the check below counts just those made after the good
  // answer.
  fetchAgentBackends.mockClear();
  await wait();
  expect(fetchAgentBackends).not.toHaveBeenCalled();
  unmount();
});
