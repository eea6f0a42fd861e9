import { useCallback, useRef, useState } from 'react';
import { failureText, useAnswersFor } from './resource';

export interface Action {
  /**
   * Makes the request and hands its answer to `onDone`. Never rejects, and does nothing while one is pending. Answer
   * and failure are dropped once the component is gone or has another key.
   */
  run: <T>(request: () => Promise<T>, onDone?: (answer: T) => void) => Promise<void>;
  pending: boolean;
  /** The sentence of the last failure until the next run, else "". */
  error: string;
  /** For input that is refused before any request, and to clear the sentence when the input changes. */
  setError: (error: string) => void;
}

/** The request of a button. `key` names what it acts on, where that can change under the component. */
export function useAction(key: string | null = null, fallback?: string): Action {
  const [state, setState] = useState({ key, pending: false, error: '' });
  if (state.key !== key) setState({ key, pending: false, error: '' });
  const answersFor = useAnswersFor(key);
  // A second press can come before the render that disables the button.
  const running = useRef<{ key: string | null }>(null);

  const change = useCallback(
    (patch: { pending?: boolean; error?: string }) =>
      setState((state) => (state.key === key ? { ...state, ...patch } : state)),
    [key],
  );
  const run = useCallback<Action['run']>(
    async (request, onDone = () => {}) => {
      if (running.current?.key === key) return;
      const turn = { key };
      running.current = turn;
      change({ pending: true, error: '' });
      try {
        await answersFor(request, onDone);
      } catch (failure) {
        change({ error: failureText(failure, fallback) });
      }
      if (running.current !== turn) return;
      running.current = null;
      change({ pending: false });
    },
    [key, fallback, answersFor, change],
  );
  const setError = useCallback((error: string) => change({ error }), [change]);

  const current = state.key === key ? state : { pending: false, error: '' };
  return { run, pending: current.pending, error: current.error, setError };
}
