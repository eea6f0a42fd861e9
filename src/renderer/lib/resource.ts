import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { isFailure } from '../../common/failure-codes';
import { cleanIpcError } from './clean-ipc-error';
import { isAway } from './no-answer';
import { usePoll } from './on-view';

/** What a person reads of a failure, or "" where a form asks them about it. */
export function failureText(error: unknown, fallback = 'Something went wrong'): string {
  if (isFailure(error, 'record_changed')) return '';
  // The browser's own words for a request that got no answer. Ours stay on screen, also when the server is back.
  if (error instanceof TypeError && error.message === 'Failed to fetch') return 'The server couldn’t be reached.';
  return (error instanceof Error && cleanIpcError(error)) || fallback;
}

/**
 * Asks a question about `key` (a workspace, a room, a peer) and hands the answer to `take`, unless another key was
 * asked for since or a later question has been answered already. A failure that came too late is dropped as well; any
 * other rejects.
 */
export interface LoadFor {
  <T>(key: string, ask: () => Promise<T>, take: (answer: T) => void): Promise<void>;
  /** Drops the answers about `key` that are still to come, and says whether there may have been any. */
  dropPending(key: string): boolean;
}

/**
 * A line of questions of one kind, of which only the latest counts. A store holds one for each kind; `isCurrent` lets it
 * drop what is still under way when it starts over.
 */
export function createLoadFor(isCurrent: (key: string) => boolean = () => true): LoadFor {
  let current: string | undefined;
  let asked = 0;
  let answered = 0;
  const load = async <T>(key: string, ask: () => Promise<T>, take: (answer: T) => void) => {
    current = key;
    const turn = ++asked;
    const counts = () => key === current && turn > answered && isCurrent(key);
    try {
      const answer = await ask();
      if (!counts()) return;
      answered = turn;
      take(answer);
    } catch (error) {
      if (counts()) throw error;
    }
  };
  const dropPending = (key: string) => {
    if (key !== current || answered === asked) return false;
    answered = asked;
    return true;
  };
  return Object.assign(load, { dropPending });
}

/**
 * For single requests of a component, such as the buttons of a room: the answer, or the failure, counts only while the
 * component is still there and still shows the `key` it was asked for. The signal ends a question that may take long: a
 * browser has few connections to a server.
 */
export function useAnswersFor(
  key: string | null,
): <T>(ask: (signal?: AbortSignal) => Promise<T>, take: (answer: T) => void) => Promise<void> {
  const shown = useRef<{ key: string | null; signal: AbortSignal }>(null);
  useLayoutEffect(() => {
    const left = new AbortController();
    shown.current = { key, signal: left.signal };
    return () => {
      shown.current = null;
      left.abort();
    };
  }, [key]);
  return useCallback(
    async (ask, take) => {
      const counts = () => shown.current?.key === key;
      try {
        const answer = await ask(shown.current?.signal);
        if (counts()) take(answer);
      } catch (error) {
        if (counts()) throw error;
      }
    },
    [key],
  );
}

export interface Resource<T> {
  /** The last good answer for the current key; null until there is one. */
  data: T | null;
  /** The sentence of the last load when it failed, else "". The data stay. */
  error: string;
  /** That failure itself, for `isFailure`. */
  failure?: unknown;
  /** Nothing to show yet, neither data nor an error. */
  loading: boolean;
  /** Asks again; never rejects. */
  reload: () => Promise<void>;
  /**
   * Changes the data by hand, after an action. Answers that were asked for before are dropped, so that an older poll
   * never undoes it. Does nothing once the key has changed.
   */
  update: (change: (data: T | null) => T | null) => void;
  /** Shows cached data while there are no others. */
  seed: (data: T) => void;
}

export interface ResourceOptions<T> {
  /** How often it is loaded again while on view, in milliseconds; 0 for never. */
  every?: number | ((held: T | null) => number);
}

/** It is gone, or not for this person any more, who may have been put out of the team. */
const isClosed = (error: unknown) => [403, 404].includes(Object(error).status);

/** How soon a load that got no answer is tried again, also where nothing else is polled. */
export const RETRY_MS = 5000;

interface Held<T> extends Pick<Resource<T>, 'data' | 'error' | 'failure'> {
  key: string | null;
}

/**
 * The answer to one question that belongs to `key`: loaded at once, and again for another key. Then the former data are
 * gone in the same frame, never shown under the new name. A null key means that it isn't known yet what to ask for.
 */
export function useResource<T>(
  key: string | null,
  ask: (key: string, held: T | null) => Promise<T>,
  { every = 0 }: ResourceOptions<T> = {},
): Resource<T> {
  const [held, setHeld] = useState<Held<T>>({ key, data: null, error: '' });
  if (held.key !== key) setHeld({ key, data: null, error: '' });

  const [loadFor] = useState(() => createLoadFor());
  const answeredKey = useRef<string>(null);
  const current: Held<T> = held.key === key ? held : { key, data: null, error: '' };
  const latest = useRef({ ask, held: current.data });
  useLayoutEffect(() => {
    latest.current = { ask, held: current.data };
  });

  const reload = useCallback(async () => {
    if (key === null) return;
    const show = (result: { data?: T | null; error: string; failure?: unknown }) =>
      setHeld((held) => {
        const next = { ...held, failure: undefined, ...result };
        // A poll that brings the same again renders nothing.
        return held.key === key && (next.data !== held.data || next.error !== held.error) ? next : held;
      });
    try {
      await loadFor(
        key,
        () => latest.current.ask(key, latest.current.held),
        (data) => {
          answeredKey.current = key;
          show({ data, error: '' });
        },
      );
    } catch (error) {
      show({ error: failureText(error), failure: error, ...(isClosed(error) && { data: null }) });
    }
  }, [key, loadFor]);

  const change = useCallback(
    (next: (data: T | null) => T | null) =>
      setHeld((held) => (held.key === key ? { ...held, data: next(held.data) } : held)),
    [key],
  );
  const update = useCallback(
    (next: (data: T | null) => T | null) => {
      change(next);
      // Without any answer yet the change may be all that there is, so a dropped first load is made again.
      if (key !== null && loadFor.dropPending(key) && answeredKey.current !== key) void reload();
    },
    [key, change, loadFor, reload],
  );
  const seed = useCallback((cached: T) => change((data) => data ?? cached), [change]);

  useEffect(() => {
    answeredKey.current = null;
    void reload();
  }, [reload]);

  const wanted = typeof every === 'number' ? every : every(current.data);
  const interval = isAway(current.failure) ? Math.min(RETRY_MS, wanted || RETRY_MS) : wanted;
  usePoll(reload, interval, `${key} ${interval}`, { later: true });
  const loading = current.data === null && !current.error;
  return { data: current.data, error: current.error, failure: current.failure, loading, reload, update, seed };
}
