import { Check, CircleAlert, Clock, LoaderCircle, type LucideIcon, ShieldCheck, X } from 'lucide-react';

/** What a tool's card shows, from the question to the end of the call. */
export type ToolApprovalStatus =
  'pending' | 'approving' | 'approved' | 'denied' | 'running' | 'complete' | 'expired' | 'error';

const TONES = {
  neutral: 'border-line bg-surface text-muted',
  accent: 'border-accent-line bg-accent-soft text-accent-text',
  success: 'border-success-line bg-success-soft text-success-text',
  warning: 'border-warning-line bg-warning-soft text-warning-text',
  danger: 'border-danger-line bg-danger-soft text-danger-text',
};

const STATES: Record<ToolApprovalStatus, { copy: string; tone: keyof typeof TONES; icon: LucideIcon }> = {
  pending: { copy: 'Approval required', tone: 'warning', icon: ShieldCheck },
  approving: { copy: 'Approving', tone: 'accent', icon: LoaderCircle },
  approved: { copy: 'Approved', tone: 'success', icon: Check },
  denied: { copy: 'Denied', tone: 'danger', icon: X },
  running: { copy: 'Running', tone: 'accent', icon: LoaderCircle },
  complete: { copy: 'Completed', tone: 'success', icon: Check },
  expired: { copy: 'Expired', tone: 'neutral', icon: Clock },
  error: { copy: 'Failed', tone: 'danger', icon: CircleAlert },
};

export const getStatusCopy = (status: ToolApprovalStatus): string => STATES[status].copy;
export const getStatusBadgeClass = (status: ToolApprovalStatus): string => `border ${TONES[STATES[status].tone]}`;

export function StatusIcon({ status }: { status: ToolApprovalStatus }) {
  const { icon: Icon } = STATES[status];
  return <Icon size={16} strokeWidth={1.8} className={Icon === LoaderCircle ? 'animate-spin' : undefined} />;
}
