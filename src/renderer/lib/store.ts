import { useSyncExternalStore } from 'react';

/** A value that all views of the window share: a snapshot with listeners. */
export interface Store<T> {
  get: () => T;
  set: (next: T) => void;
  subscribe: (changed: () => void) => () => void;
}

export interface WatchedStore<T> extends Store<T> {
  /** Whether anything that is drawn now shows it. */
  isOnView: () => boolean;
}

export function createStore<T>(value: T): WatchedStore<T> {
  const listeners = new Set<() => void>();
  return {
    get: () => value,
    set: (next) => {
      if (next === value) return;
      value = next;
      for (const changed of listeners) changed();
    },
    subscribe: (changed) => {
      listeners.add(changed);
      return () => listeners.delete(changed);
    },
    isOnView: () => listeners.size > 0,
  };
}

/** Draws the caller again when that part of the value is another one; it must not be made anew at each look. */
export const useStore = <T, Part>({ get, subscribe }: Omit<Store<T>, 'set'>, part: (value: T) => Part): Part =>
  useSyncExternalStore(subscribe, () => part(get()));
