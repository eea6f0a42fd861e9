// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { newOnboardingDraft, readOnboardingDraft, useOnboardingDraft, writeOnboardingDraft } from './onboarding';

const keyOf = (userId: string) => `nuvra:onboarding:v1:${userId}`;
const started = { ...newOnboardingDraft(), step: 'connect', roomId: 'r', machineId: null } as const;

afterEach(() => vi.restoreAllMocks());

it.each([
  ['version', 2],
  ['prompt', 'x'.repeat(4001)],
  ['step', 'done'],
  ['repoPath', null],
  ['startedAt', '1'],
])('ignores a stored draft with a wrong %s, and leaves it stored', (field, value) => {
  const text = JSON.stringify({ ...started, [field]: value });
  localStorage.setItem(keyOf(field), text);
  expect(readOnboardingDraft(field)).toEqual(newOnboardingDraft());
  expect(localStorage.getItem(keyOf(field))).toBe(text);
});

it('follows this window and the others, and drops unknown fields', () => {
  const { result } = renderHook(() => useOnboardingDraft('a'));
  act(() => writeOnboardingDraft('a', started));
  expect(result.current).toEqual(started);
  act(() => {
    localStorage.setItem(keyOf('a'), JSON.stringify({ ...started, guideDismissed: true, apiKey: 'k' }));
    window.dispatchEvent(new Event('storage'));
  });
  expect(result.current).toEqual({ ...started, guideDismissed: true });
  expect(readOnboardingDraft('a')).toBe(result.current);
});

it('keeps a draft that storage refuses', () => {
  writeOnboardingDraft('b', newOnboardingDraft());
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('full');
  });
  writeOnboardingDraft('b', started);
  expect(readOnboardingDraft('b')).toEqual(started);
});
