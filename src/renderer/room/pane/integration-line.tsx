import { GitMerge } from 'lucide-react';
import type { IntegrationJob } from '../../../common/rooms';
import { useRoomValue } from '../context/room-context';
import { shownAgentStatus, WISHES } from '../live/agent-status';

function lineOf({ status, sourceLabel, queue }: IntegrationJob): string {
  const queued = queue.map((waiting) => waiting.sourceLabel || 'agent').join(', ');
  if (status !== 'running') return queued && `Queued: ${queued}`;
  return `Merging ${sourceLabel || 'an agent'} into integration${queued && ` — ${queued} queued`}`;
}

/** Whose work is being merged, who waits for it, and what the integrator wants from people meanwhile. */
export function IntegrationLine() {
  const line = useRoomValue(({ roomInfo }) => (roomInfo?.integrationJob ? lineOf(roomInfo.integrationJob) : ''));
  const wish = useRoomValue(({ roomInfo, agents, ...room }) => {
    const integrator = agents.find(({ id }) => id === roomInfo?.integrationAgentId);
    const wanted = integrator && WISHES[shownAgentStatus(integrator, room)];
    return wanted && `${integrator.label} ${wanted.toLowerCase()}`;
  });
  if (!line) return null;
  return (
    <p role="status" className="flex items-center gap-2 border-b border-line px-4 py-1.5 text-sm text-muted">
      <GitMerge size={14} className="shrink-0" />
      <span className="truncate">{line}</span>
      {wish && <span className="ml-auto shrink-0 text-warning-text">{wish}</span>}
    </p>
  );
}
