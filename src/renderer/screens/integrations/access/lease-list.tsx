import { providerName } from '../../../../common/integration-catalog';
import type { ConnectionLease, LeaseState } from '../../../../common/integrations';
import { Badge, type BadgeTone } from '../../../kit/badge';
import { Button } from '../../../kit/button';
import { Panel } from '../../../kit/panel';
import { timeAgo } from '../../../lib/time-ago';

export type LeaseAction = 'approve' | 'deny' | 'revoke';
type Side = 'incoming' | 'outgoing' | 'others';

const STATES: Record<LeaseState, [label: string, tone: BadgeTone]> = {
  pending: ['Pending', 'warning'],
  approved: ['Approved', 'success'],
  denied: ['Denied', 'danger'],
  expired: ['Expired', 'neutral'],
  revoked: ['Revoked', 'neutral'],
};

function LeaseStatus({ status }: { status: LeaseState }) {
  const [label, tone] = STATES[status];
  return <Badge tone={tone}>{label}</Badge>;
}

function Headline({ side, lease: { provider, ownerName, requesterName } }: { side: Side; lease: ConnectionLease }) {
  const app = providerName(provider);
  if (side === 'others') return `${requesterName ?? ''} → ${ownerName ?? ''}'s ${app}`;
  return side === 'incoming' ? (
    <>
      <b className="font-semibold">{requesterName || 'A teammate'}</b> wants your {app}
    </>
  ) : (
    <>
      Your request for <b className="font-semibold">{ownerName || 'a teammate'}</b>'s {app}
    </>
  );
}

function detailOf({ reason, roomId, roomName, ttlMinutes, status, expiresAt, createdAt }: ConnectionLease): string {
  const left = status === 'approved' && expiresAt && timeAgo(2 * Date.now() - expiresAt).replace(' ago', '');
  const where = !roomId ? 'any session' : roomName ? `only in “${roomName}”` : 'only in one session';
  const parts = [
    reason || 'No reason given',
    where,
    `${ttlMinutes} min`,
    left && `expires ${left}`,
    timeAgo(createdAt),
  ];
  return parts.filter(Boolean).join(' · ');
}

function buttonsFor(side: Side, status: LeaseState): [label: string, action: LeaseAction][] {
  if (status === 'approved') return [['Revoke', 'revoke']];
  if (status !== 'pending') return [];
  if (side !== 'incoming') return [['Cancel', 'revoke']];
  return [
    ['Approve', 'approve'],
    ['Deny', 'deny'],
  ];
}

interface Props {
  side: Side;
  leases: ConnectionLease[];
  empty?: string;
  onAct: (id: string, action: LeaseAction) => void;
  /** The actions under way, each with its lease's id. */
  pending: readonly string[];
}

export function LeaseList({ side, leases, empty, onAct, pending }: Props) {
  return (
    <Panel className="divide-y divide-line">
      {leases.length === 0 && <p className="px-4 py-3 text-muted">{empty}</p>}
      {leases.map((lease) => (
        <article key={lease.id} className="flex min-h-14 items-center gap-2 px-4 py-2">
          <div className="min-w-0 flex-1 break-words">
            <p className="text-ink">
              <Headline side={side} lease={lease} />
            </p>
            <p className="text-sm text-muted">{detailOf(lease)}</p>
          </div>
          <LeaseStatus status={lease.status} />
          {buttonsFor(side, lease.status).map(([label, action]) => (
            <Button
              key={label}
              size="sm"
              variant={action === 'approve' ? 'success' : 'secondary'}
              busy={pending.includes(`${action}:${lease.id}`)}
              onClick={() => onAct(lease.id, action)}
            >
              {label}
            </Button>
          ))}
        </article>
      ))}
    </Panel>
  );
}
