import { useCallback, useRef, useState } from 'react';
import { failureText, useAnswersFor } from './resource';

export interface Actions<Place extends string> {
  /**
   * Makes the request of the control at `place`, hands its answer to `onDone`, and tells whether it succeeded. Never
   * rejects. A text that it answers is the notice, and `fallback` stands for a failure without a sentence of its own.
   * Answer and failure are dropped once the component is gone or has another key.
   */
  run: <T>(
    place: Place,
    fallback: string | undefined,
    request: () => Promise<T>,
    onDone?: (answer: T) => void,
  ) => Promise<boolean>;
  /** Where requests are under way. */
  pending: readonly Place[];
  /** The sentence of the last failure until the next run, else "". */
  error: string;
  /** For input that is refused before any request, and to clear the sentence when the input changes. */
  setError: (error: string) => void;
  notice: string;
  /** How the last one ended, if that was at `place`. */
  statusAt: (place: Place) => { error: string; notice: string };
}

interface State<Place> {
  key: string | null;
  pending: readonly Place[];
  /** The last one's. */
  place: Place | null;
  error: string;
  notice: string;
}

const SILENT = { error: '', notice: '' };

/**
 * The requests of several controls, which may run side by side and share one line for how the last one ended. `key` names
 * what they act on, where that can change under the component.
 */
export function useActions<Place extends string>(key: string | null = null): Actions<Place> {
  const fresh: State<Place> = { key, pending: [], place: null, ...SILENT };
  const [held, setHeld] = useState(fresh);
  const state = held.key === key ? held : fresh;
  if (held.key !== key) setHeld(fresh);
  const answersFor = useAnswersFor(key);

  const change = useCallback(
    (next: (state: State<Place>) => Partial<State<Place>>) =>
      setHeld((state) => (state.key === key ? { ...state, ...next(state) } : state)),
    [key],
  );
  const run = useCallback<Actions<Place>['run']>(
    async (place, fallback, request, onDone) => {
      change(({ pending }) => ({ pending: [...pending, place], place, ...SILENT }));
      let succeeded = true;
      try {
        await answersFor(
          () => request(),
          (answer) => {
            onDone?.(answer);
            if (typeof answer === 'string') change(() => ({ place, error: '', notice: answer }));
          },
        );
      } catch (failure) {
        succeeded = false;
        change(() => ({ place, error: failureText(failure, fallback), notice: '' }));
      }
      change(({ pending }) => ({ pending: pending.filter((_, index) => index !== pending.indexOf(place)) }));
      return succeeded;
    },
    [answersFor, change],
  );
  const setError = useCallback((error: string) => change(() => ({ error })), [change]);

  const { pending, place: last, error, notice } = state;
  return {
    run,
    pending,
    error,
    setError,
    notice,
    statusAt: (place) => (place === last ? { error, notice } : SILENT),
  };
}

export interface Action {
  /** As that of `useActions`. Does nothing while a request is pending. */
  run: <T>(request: () => Promise<T>, onDone?: (answer: T) => void) => Promise<void>;
  pending: boolean;
  error: string;
  setError: (error: string) => void;
  notice: string;
}

/** The request of a single button. */
export function useAction(key: string | null = null, fallback?: string): Action {
  const { run: runAt, pending, error, setError, notice } = useActions<'button'>(key);
  // A second press can come before the render that disables the button.
  const running = useRef<{ key: string | null }>(null);
  const run = useCallback<Action['run']>(
    async (request, onDone) => {
      if (running.current?.key === key) return;
      const turn = { key };
      running.current = turn;
      await runAt('button', fallback, request, onDone);
      if (running.current === turn) running.current = null;
    },
    [key, fallback, runAt],
  );
  return { run, pending: pending.length > 0, error, setError, notice };
}
