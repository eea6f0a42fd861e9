/** What the pages of browser tests share: a record of calls, a tab that only records, and inputs that a test changes. */
import { useSyncExternalStore } from 'react';
import { flushSync } from 'react-dom';
import type { TabNav } from '../../src/renderer/api/tab-nav';

export const calls: [name: string, ...args: unknown[]][] = [];

export const record =
  (name: string) =>
  (...args: unknown[]) => {
    calls.push([name, ...args]);
  };

export const recordingTab: TabNav = {
  tabId: 't',
  href: '/room/r',
  pathname: '/room/r',
  search: '',
  params: {},
  canGoBack: false,
  canGoForward: false,
  navigate: record('navigate'),
  back: record('back'),
  forward: record('forward'),
  reload: record('reload'),
  openTab: record('openTab'),
  openWindow: record('openWindow'),
};

export function changeable<T extends object>(initial: T) {
  let value = initial;
  const listeners = new Set<() => void>();
  const subscribe = (listener: () => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  return {
    /** Changes what is shown, and has it drawn when this returns. */
    show(change: Partial<T>) {
      value = { ...value, ...change };
      flushSync(() => {
        for (const listener of listeners) listener();
      });
    },
    useValue: () => useSyncExternalStore(subscribe, () => value),
  };
}
