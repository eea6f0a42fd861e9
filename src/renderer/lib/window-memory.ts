/**
 * What each window remembers for itself, such as the chat that a session shows. It is kept with the window's tabs: a reload
 * leaves it, and a restart finds it. A new window begins with what was remembered last in any.
 */
import { readStored, writeStored } from './page-storage';
import { createStore } from './store';

/** Of each kind, such as the chats of sessions, so that many of them never push out the window's workspace. */
const MAX_OF_KIND = 30;

const kindOf = (key: string) => key.slice(0, key.lastIndexOf(':'));

/** By key, the latest last. */
export const windowMemory = createStore<Record<string, unknown>>({});

/** What this window alone remembers; null for nothing. */
export function ownInWindow(key: string): string | null {
  const value = windowMemory.get()[key];
  return typeof value === 'string' ? value : null;
}

export const readInWindow = (key: string): string | null => ownInWindow(key) ?? readStored(key);

/** In this window alone. Without a value it is forgotten. */
export function remember(key: string, value?: string): void {
  const { [key]: former, ...others } = windowMemory.get();
  if (former === value) return;
  const ofKind = Object.keys(others).filter((other) => kindOf(other) === kindOf(key));
  for (const oldest of ofKind.slice(0, 1 - MAX_OF_KIND)) delete others[oldest];
  windowMemory.set({ ...others, [key]: value });
}

export function writeInWindow(key: string, value: string): void {
  remember(key, value);
  writeStored(key, value);
}
