import { useState } from 'react';
import { failureText } from './resource';

/** The requests of a list's rows, which may run side by side and share one error line. */
export function usePendingKeys() {
  const [pending, setPending] = useState<string[]>([]);
  const [error, setError] = useState('');
  async function run(key: string, request: () => Promise<unknown>, fallback: string): Promise<void> {
    setPending((keys) => [...keys, key]);
    setError('');
    try {
      await request();
    } catch (failure) {
      setError(failureText(failure, fallback));
    }
    setPending((keys) => keys.filter((other) => other !== key));
  }
  return { run, isPending: (key: string) => pending.includes(key), error, setError };
}
