import { ArrowRight, LoaderCircle } from 'lucide-react';
import { agentHref } from '../../../../common/room-link';
import type { Machine } from '../../../../common/workspaces';
import { fetchMachineRuns } from '../../../api/machines';
import { LoadError } from '../../../kit/load-error';
import { Spinner } from '../../../kit/spinner';
import { useRefreshed } from '../../../lib/use-refreshed';
import { Link } from '../../../navigation/router';

export function RunningNow({ machine: { id, online, activeRuns } }: { machine: Machine }) {
  const { data: runs, error, reload } = useRefreshed(online ? id : null, fetchMachineRuns, activeRuns);
  if (!online) return <p className="text-sm text-muted">Offline — no runs.</p>;
  if (error) return <LoadError message={error} onRetry={reload} />;
  if (!runs) return <Spinner>Loading…</Spinner>;
  // The server lists only rooms that the person may open, and counts all.
  const unlisted = activeRuns - runs.length;
  return (
    <>
      {runs.map(({ roomId, roomName, agentId, agentLabel }) => (
        <Link
          key={`${roomId} ${agentId}`}
          href={agentHref(roomId, agentId)}
          className="-mx-2 flex h-8 items-center gap-2 rounded-md px-2 text-ui hover:bg-control"
        >
          <LoaderCircle size={14} className="shrink-0 animate-spin text-muted" />
          <span className="truncate font-medium">{roomName}</span>
          <span className="truncate text-muted">@{agentLabel}</span>
          <ArrowRight size={14} strokeWidth={2} className="ml-auto shrink-0 text-muted" />
        </Link>
      ))}
      {unlisted > 0 && <p className="text-sm text-muted">{unlisted} running outside your sessions.</p>}
      {runs.length === 0 && unlisted <= 0 && <p className="text-sm text-muted">Nothing running.</p>}
    </>
  );
}
