import { useState } from 'react';
import { usePoll } from '../../../lib/on-view';

export function formatElapsed(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  const minutes = Math.floor(seconds / 60);
  if (seconds < 1) return '';
  if (minutes < 1) return `${seconds}s`;
  return minutes < 60 ? `${minutes}m ${seconds % 60}s` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

export function ElapsedTime({ since }: { since: number }) {
  const [now, setNow] = useState(Date.now);
  usePoll(() => setNow(Date.now()), 1000, since, { later: true });
  return <span className="text-xs text-faint tabular-nums">{formatElapsed(now - since)}</span>;
}
