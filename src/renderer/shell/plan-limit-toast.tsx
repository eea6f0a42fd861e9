/*
 * Turns a window event about a plan or rate limit into a notice in the corner. The event's detail
 * goes into state, and one timer empties that state again, so nothing is drawn between events.
 */
import { useEffect, useState } from 'react';
import { PLAN_LIMIT_EVENT, type PlanLimitDetail } from '../api/request';
import { listen } from '../lib/listen';

const SHOWN_MS = 6000;

/** The notice of a plan or rate limit; each new one stays for six seconds. */
export function PlanLimitToast() {
  const [detail, setDetail] = useState<PlanLimitDetail | null>(null);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = ({ detail: next }: CustomEvent<PlanLimitDetail | null>) => {
      // An event without a message leaves the current notice and its timer as they are.
      if (!next?.message) return;
      setDetail(next);
      // Without this, the timer of the former notice would take the new one away early: with
      // events at 0 s and 5 s, at 6 s instead of 11 s.
      clearTimeout(timer);
      timer = setTimeout(() => setDetail(null), SHOWN_MS);
    };
    const stopListening = listen(window, { [PLAN_LIMIT_EVENT]: show });
    return () => {
      stopListening();
      clearTimeout(timer);
    };
  }, []);

  if (!detail) return null;
  return (
    <div
      role="status"
      className="fixed right-4 bottom-4 z-(--z-toast) max-w-80 animate-rise rounded-lg border border-line bg-raised px-3.5 py-2.5 shadow-pop"
    >
      <div className="font-medium text-warning-text">{detail.status === 429 ? 'Slow down' : 'Plan limit reached'}</div>
      <div className="text-sm text-secondary">{detail.message}</div>
    </div>
  );
}
