import { Check, ListChecks } from 'lucide-react';
import type { ChatMessage } from '../../../common/chat';
import { Badge } from '../../kit/badge';
import { Button } from '../../kit/button';
import { useIsPast } from './last-asked';

export function PlanStatusBadge({ status }: { status: ChatMessage['planStatus'] }) {
  if (status === 'approved') {
    return (
      <Badge tone="success" icon={Check}>
        Plan approved
      </Badge>
    );
  }
  if (status === 'dismissed') return <Badge>Plan dismissed</Badge>;
  return (
    <Badge tone="accent" icon={ListChecks}>
      Plan ready
    </Badge>
  );
}

interface Props {
  message: ChatMessage;
  agentBusy?: boolean;
  canApprove?: boolean;
  onApprove?: (messageId: string, agentId?: string) => void;
  onDismiss?: (messageId: string) => void;
}

/** What a person can do with a plan that waits for them. */
export function PlanActions({ message, agentBusy = false, canApprove = false, onApprove, onDismiss }: Props) {
  const isPast = useIsPast(message);
  if (message.planStatus !== 'pending') return null;
  return (
    <div className="mt-3 border-t border-line pt-3 text-sm text-muted">
      <p>Review the plan above, then approve to start implementing.</p>
      {canApprove ? (
        <div className="mt-2 flex flex-wrap items-center gap-2">
          <Button size="sm" disabled={agentBusy} onClick={() => onDismiss?.(message.id)}>
            Dismiss
          </Button>
          <Button
            size="sm"
            variant={isPast ? 'secondary' : 'primary'}
            disabled={agentBusy}
            onClick={() => onApprove?.(message.id, message.agentId)}
          >
            Approve plan
          </Button>
          {agentBusy && <span>Wait for the agent to finish before approving.</span>}
        </div>
      ) : (
        <p className="mt-1">You need plove permission to approve this plan.</p>
      )}
      {isPast && canApprove && (
        <p role="status" className="mt-2">
          The agent has gone on since. This plan would be carried out as it stands here.
        </p>
      )}
    </div>
  );
}
