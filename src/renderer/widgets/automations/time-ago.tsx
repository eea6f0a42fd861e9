import { timeAgo } from '../../lib/time-ago';
import { useTick } from '../../lib/use-tick';
import { formatDateTime } from './automation-labels';

/** Keeps up with the clock by itself: a poll that brings nothing new renders nothing. */
export function TimeAgo({ time, prefix }: { time: number; prefix?: string }) {
  useTick(30_000);
  return (
    <span title={formatDateTime(time)} className="whitespace-nowrap">
      {prefix}
      {timeAgo(time)}
    </span>
  );
}
