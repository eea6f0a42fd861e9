import { useState } from 'react';

/**
 * For a dialog that is open while it has a `value`: the last value, which it still shows while it fades out, and a key
 * that makes each opening start afresh.
 */
export function useOpening<T>(value: T | null): { shown: T | null; key: number } {
  const [held, setHeld] = useState({ value, shown: value, key: 0 });
  if (held.value === value) return held;
  const next = { value, shown: value ?? held.shown, key: held.value === null ? held.key + 1 : held.key };
  setHeld(next);
  return next;
}
