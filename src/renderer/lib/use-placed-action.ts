import { useState } from 'react';
import { failureText } from './resource';
import { useAction } from './use-action';

export interface PlacedAction<Place> {
  /** Runs the work of the control at `place`. A text that it answers is the notice. */
  run: (place: Place, fallback: string, work: () => Promise<unknown>) => Promise<void>;
  /** Where a request is under way, else null. */
  pending: Place | null;
  /** The outcome of the last action, for the place that it belongs to. */
  statusAt: (place: Place) => { error: string; notice: string };
}

/** Controls that take turns, one request at a time, each with its outcome beside it. */
export function usePlacedAction<Place extends string>(): PlacedAction<Place> {
  const action = useAction();
  const [last, setLast] = useState<{ place: Place | null; notice: string }>({ place: null, notice: '' });
  return {
    run: (place, fallback, work) =>
      action.run(
        () => {
          setLast({ place, notice: '' });
          return work().catch((error) => {
            const text = failureText(error, fallback);
            throw text ? new Error(text) : error;
          });
        },
        (answer) => setLast({ place, notice: typeof answer === 'string' ? answer : '' }),
      ),
    pending: action.pending ? last.place : null,
    statusAt: (place) =>
      place === last.place ? { error: action.error, notice: last.notice } : { error: '', notice: '' },
  };
}
