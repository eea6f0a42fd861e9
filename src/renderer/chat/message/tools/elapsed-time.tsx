import { useLayoutEffect, useRef } from 'react';
import { stepSlowlyInView } from '../../../lib/slow-clock';

export function formatElapsed(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  const minutes = Math.floor(seconds / 60);
  if (seconds < 1) return '';
  if (minutes < 1) return `${seconds}s`;
  return minutes < 60 ? `${minutes}m ${seconds % 60}s` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

/** It changes in the frame in which the spinner beside it moves, and not at all out of view. */
export function ElapsedTime({ since }: { since: number }) {
  const span = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    const element = span.current!;
    const show = () => {
      const text = formatElapsed(Date.now() - since);
      if (element.textContent !== text) element.textContent = text;
    };
    show();
    return stepSlowlyInView(element, show);
  }, [since]);
  return <span ref={span} className="text-xs text-faint tabular-nums" />;
}
