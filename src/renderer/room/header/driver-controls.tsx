import { Check, Crown, LoaderCircle, MousePointer2, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { Button } from '../../kit/button';
import { cn } from '../../lib/cn';
import { useLayerHost } from '../../lib/layers';

interface Props {
  /** The agent that it is about: side by side with others, the header names none. */
  agentLabel?: string;
  /** The person drives the selected agent. */
  amDriver: boolean;
  /** The person may hand out control of it. */
  canGrant?: boolean;
  /** Who asks for control of it. */
  pendingRequest?: string;
  /** The person's own request for it waits. */
  pendingOutgoing?: boolean;
  onRequestDrive: () => void;
  onReleaseDrive: () => void;
  onGrantDrive: () => void;
  onDismissRequest: () => void;
  /** The composer stands further up than usual. */
  hasBottomFree?: boolean;
}

/** Takes control of an agent and gives it back; tells of requests, one's own and those of others. */
export function DriverControls({
  agentLabel = 'this agent',
  amDriver,
  canGrant = false,
  pendingRequest,
  pendingOutgoing = false,
  onRequestDrive,
  onReleaseDrive,
  onGrantDrive,
  onDismissRequest,
  hasBottomFree = false,
}: Props) {
  const place = hasBottomFree ? 'bottom-6' : 'bottom-40';
  return (
    <>
      {amDriver ? (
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
      )}
      {pendingOutgoing && !amDriver && !pendingRequest && (
        <Notice className={place}>
          <LoaderCircle size={16} strokeWidth={1.75} aria-hidden className="shrink-0 animate-spin text-warning" />
          Waiting for the host or current driver to grant control…
        </Notice>
      )}
      {pendingRequest && (amDriver || canGrant) && (
        <Notice className={place}>
          <Crown size={16} strokeWidth={1.75} aria-hidden className="shrink-0 text-warning" />
          <span className="min-w-0 flex-1 wrap-anywhere">
            <strong className="font-semibold text-ink">{pendingRequest}</strong> wants control
          </span>
          <span className="flex gap-2 max-sm:w-full max-sm:*:flex-1">
            <Button size="sm" variant="primary" icon={Check} onClick={onGrantDrive}>
              Grant
            </Button>
            <Button size="sm" icon={X} onClick={onDismissRequest}>
              Dismiss
            </Button>
          </span>
        </Notice>
      )}
    </>
  );
}

const BySpace = ({ wide, narrow }: { wide: string; narrow: string }) => (
  <>
    <span className="@max-2xl:hidden">{wide}</span>
    <span className="@2xl:hidden">{narrow}</span>
  </>
);

/** Floats over the end of the chat, never over the composer. */
function Notice({ className, children }: { className: string; children: ReactNode }) {
  return createPortal(
    <div
      role="status"
      className={cn(
        'fixed right-6 z-(--z-panel) flex max-w-100 animate-rise flex-wrap items-center gap-2.5 rounded-lg border border-line bg-raised px-3.5 py-2.5 text-secondary shadow-pop max-sm:inset-x-4 max-sm:max-w-none',
        className,
      )}
    >
      {children}
    </div>,
    useLayerHost(),
  );
}
