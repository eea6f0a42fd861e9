// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { beforeEach, expect, it, vi } from 'vitest';
import type { Machine } from '../../../common/workspaces';
import { testMachine } from '../../testing/machine';

interface Question {
  orgId?: string;
  answer: (machines: Machine[]) => void;
  fail: (error: Error) => void;
}
/**
 * Each call of fetchMachines leaves its resolvers here, so a test decides when, in what order and
 * whether a question is answered.
 */
const asked: Question[] = [];
vi.mock('../../api/machines', () => ({
  fetchMachines: (orgId?: string) =>
    new Promise<Machine[]>((answer, fail) => {
      asked.push({ orgId, answer, fail });
    }),
}));
vi.mock('../../state/auth', () => ({ useAuth: () => ({ user: null }) }));

/**
 * The lists live in a map at the top of the module and would carry over between tests; a fresh
 * import starts with an empty one.
 */
async function freshStore() {
  vi.resetModules();
  return import('./use-machines');
}

beforeEach(() => {
  asked.length = 0;
  vi.useFakeTimers();
  // Vitest runs the returned function as the cleanup after each test.
  return () => vi.useRealTimers();
});
const ids = (machines: Machine[] | null) => machines?.map(({ id }) => id);
/**
 * Even with 0 ms this lets pending promise callbacks run, inside `act`, so that the hooks show the
 * answer.
 */
const settle = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

it('asks once for all views of a scope, and keeps the list when a poll fails', async () => {
  const { useMachines } = await freshStore();
  const form = renderHook(() => useMachines());
  const chip = renderHook(() => useMachines(10_000));
  expect(form.result.current.machines).toBeNull();
  // The second view finds that the scope has just been asked and sends nothing itself.
  expect(asked).toHaveLength(1);
  asked[0]!.answer([testMachine('studio')]);
  await settle();
  expect(ids(chip.result.current.machines)).toEqual(['studio']);

  // Five seconds satisfy the first view's interval but not the second's, so one new question is
  // expected, which then fails.
  await settle(5000);
  asked[1]!.fail(new Error('The server is away.'));
  await settle();
  expect(ids(form.result.current.machines)).toEqual(['studio']);
  expect(form.result.current.error).toBe('The server is away.');
});

it('asks once per interval, also for views that came at different times', async () => {
  const { useMachines } = await freshStore();
  renderHook(() => useMachines(10_000));
  for (let round = 0; round < 5; round++) {
    // Answering a settled promise again does nothing, so going through all of them each round is
    // harmless.
    for (const { answer } of asked) answer([]);
    await settle(5000);
    // The clock is set back, which changes nothing.
    vi.setSystemTime(0);
    if (round === 0) renderHook(() => useMachines(10_000));
  }
  // The rounds span 25 seconds. Questions are at least 9 seconds apart (0.9 of the interval), so a
  // fourth couldn't come before second 27, whichever view asks.
  expect(asked).toHaveLength(3);
});

it('never lets an answer that comes late win', async () => {
  const { useMachines } = await freshStore();
  const first = renderHook(() => useMachines());
  // The question of the view that has gone stays open, and its scope lives on for the next view.
  first.unmount();
  await settle(5000);
  const { result } = renderHook(() => useMachines());
  expect(asked).toHaveLength(2);
  asked[1]!.answer([testMachine('new')]);
  await settle();
  // The older question is answered last; its list must not replace the newer one.
  asked[0]!.answer([testMachine('old')]);
  await settle();
  expect(ids(result.current.machines)).toEqual(['new']);
});

it('lists for background work what the workspace has, and nothing before it is known', async () => {
  const { useRunMachines } = await freshStore();
  const all = [testMachine('mine'), testMachine('team', { kind: 'team', orgId: 'org_a' })];
  const { result, rerender } = renderHook(({ orgId }) => useRunMachines(orgId), { initialProps: { orgId: 'org_a' } });
  expect(asked[0]!.orgId).toBe('org_a');
  asked[0]!.answer(all);
  await settle();
  expect(ids(result.current)).toEqual(['mine', 'team']);

  rerender({ orgId: 'personal' });
  // Another workspace means another scope, so the team's list isn't shown in the meantime.
  expect(result.current).toBeNull();
  // For the personal workspace the question goes out without an id, and the hook itself filters
  // the teams' machines from the answer.
  expect(asked[1]!.orgId).toBeUndefined();
  asked[1]!.fail(new Error('No answer.'));
  await settle();
  // A failed first load stays null here, whereas useMachines turns it into an empty list.
  expect(result.current).toBeNull();
  // After the default interval of 10 seconds the hook asks again, also after a failure.
  await settle(10_000);
  asked[2]!.answer(all);
  await settle();
  expect(ids(result.current)).toEqual(['mine']);
});
