// @vitest-environment jsdom
import { renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { installDesktop } from '../../testing/desktop';
import type { TabsAction } from './tabs';

installDesktop();
const { initialState, tabsReducer } = await import('./tabs');
const { useKeptPages } = await import('./use-kept-pages');

type Step = { href: string; replace?: boolean } | 'back' | 'reload';

test.each<[string, boolean, Step[]]>([
  ['“Back”', true, [{ href: '/issues/1' }, 'back']],
  ['a link to the list', true, [{ href: '/issues/1' }, { href: '/issues' }]],
  ['deleting what was opened', true, [{ href: '/issues/1' }, { href: '/issues', replace: true }]],
  ['another view of the same page', true, [{ href: '/issues?view=board' }]],
  ['loading it anew', false, ['reload']],
  ['a link much later', false, [{ href: '/issues/1' }, { href: '/swarms' }, { href: '/skills' }, { href: '/issues' }]],
])('%s shows a list as it was: %s', (_, isKept, steps) => {
  let state = initialState({ initialPath: '/issues', initialTabs: null, persist: false });
  const { result, rerender } = renderHook(() => useKeptPages(state.tabs[0]!, { current: null }));
  const choices = result.current;
  for (const step of steps) {
    const { id } = state.tabs[0]!;
    const action: TabsAction = typeof step === 'string' ? { type: step, id } : { type: 'navigate', id, ...step };
    state = tabsReducer(state, action);
    rerender();
  }
  expect(result.current === choices).toBe(isKept);
});
