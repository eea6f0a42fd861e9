import { Check, Crown, LoaderCircle, MousePointer2, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '../../kit/button';
import { DecisionButtons } from '../../kit/decision-list';

export interface Driving {
  /** The agent that it is about: side by side with others, the header names none. */
  agentLabel?: string;
  /** The person drives that agent. */
  amDriver: boolean;
  /** The person may hand out control of it. */
  canGrant?: boolean;
  /** Who asks for control of it, or of all agents. */
  pendingRequest?: { id?: string; name: string; isForAll?: boolean };
  /** The person's own request for it waits. */
  pendingOutgoing?: boolean;
  onRequestDrive: () => void;
  onReleaseDrive: () => void;
  onGrantDrive: () => void;
  onDismissRequest: () => void;
}

/** Takes control of an agent and gives it back. */
export function DriverControls({
  agentLabel = 'this agent',
  amDriver,
  pendingOutgoing = false,
  onRequestDrive,
  onReleaseDrive,
}: Driving) {
  return amDriver ? (
    <Button size="sm" icon={Crown} title={`Give up control of ${agentLabel}`} onClick={onReleaseDrive}>
      Release
    </Button>
  ) : (
    <Button
      size="sm"
      icon={MousePointer2}
      title={`Ask for control of ${agentLabel}`}
      busy={pendingOutgoing}
      onClick={onRequestDrive}
    >
      {pendingOutgoing ? (
        <BySpace wide="Waiting for approval…" narrow="Waiting…" />
      ) : (
        <BySpace wide="Request control" narrow="Drive" />
      )}
    </Button>
  );
}

/** Tells of requests for control, one's own and those of others. */
export function DriverNotice({
  agentLabel = 'this agent',
  amDriver,
  canGrant = false,
  pendingRequest,
  pendingOutgoing = false,
  onGrantDrive,
  onDismissRequest,
}: Driving) {
  if (pendingRequest && (amDriver || canGrant)) {
    return (
      <Notice key={pendingRequest.id}>
        <Crown size={16} className="shrink-0 text-warning" />
        <span className="min-w-0 flex-1 wrap-anywhere">
          <strong className="font-semibold text-ink">{pendingRequest.name}</strong> wants control of{' '}
          {pendingRequest.isForAll ? 'all agents' : agentLabel}
        </span>
        <DecisionButtons>
          <Button size="sm" variant="primary" icon={Check} onClick={onGrantDrive}>
            Grant
          </Button>
          <Button size="sm" icon={X} onClick={onDismissRequest}>
            Dismiss
          </Button>
        </DecisionButtons>
      </Notice>
    );
  }
  if (!pendingOutgoing || amDriver || pendingRequest) return null;
  return (
    <Notice>
      <LoaderCircle size={16} className="shrink-0 animate-spin text-warning" />
      <span className="min-w-0 flex-1">Waiting for the host or current driver to grant control…</span>
    </Notice>
  );
}

const BySpace = ({ wide, narrow }: { wide: string; narrow: string }) => (
  <>
    <span className="@max-2xl:hidden">{wide}</span>
    <span className="@2xl:hidden">{narrow}</span>
  </>
);

/** Floats over the end of the chat, right above the composer that it stands in, however high that is. */
const Notice = ({ children }: { children: ReactNode }) => (
  <div className="pointer-events-none absolute inset-x-3 bottom-full z-(--z-panel) flex justify-end pb-2">
    <div
      role="status"
      className="pointer-events-auto flex max-w-112 animate-rise flex-wrap items-center gap-2.5 rounded-lg border border-line bg-raised px-3.5 py-2.5 text-secondary shadow-pop @max-md:w-full @max-md:max-w-none"
    >
      {children}
    </div>
  </div>
);
