/*
 * Small badges and icons for an automation's mode, its state, its triggers and its runs. Words and
 * tones for modes and runs are looked up in the tables of `automation-labels`. The pills for
 * enabled state and run status render nothing in the ordinary case, so callers can place them
 * without a condition.
 */
import { CalendarClock, Hand, type LucideIcon, Webhook } from 'lucide-react';
import type { AutomationMode, AutomationRunStatus, AutomationTrigger, TriggerKind } from '../../../common/automations';
import { Badge } from '../../kit/badge';
import { StatusPill } from '../../kit/settings/status-pill';
import { MODE_META, RUN_META } from './automation-labels';

export const ModeBadge = ({ mode }: { mode: AutomationMode }) => (
  <Badge tone={MODE_META[mode].tone}>{MODE_META[mode].label}</Badge>
);

/** Says nothing of an automation that simply works. */
export function EnabledBadge({ enabled, pending = 0 }: { enabled: boolean; pending?: number }) {
  // Waiting work outranks the paused state: a disabled automation with 2 pending reads '2
  // waiting', and 'Paused' is left for one with none.
  if (pending === 0 && enabled) return null;
  return (
    <StatusPill dot tone={pending > 0 ? 'warning' : 'muted'}>
      {pending > 0 ? `${pending} waiting` : 'Paused'}
    </StatusPill>
  );
}

/** Beside a trigger that can't start anything. Its row says why. */
export const TriggerFailurePill = ({ trigger: { kind, failure } }: { trigger: AutomationTrigger }) => (
  <span className="flex" title={failure}>
    <StatusPill dot tone="danger">
      {kind === 'schedule' ? 'Not scheduled' : 'Not listening'}
    </StatusPill>
  </span>
);

export function RunStatusPill({ status }: { status: AutomationRunStatus }) {
  if (status === 'completed') return null;
  // The type promises an entry for each status. The fallback covers a value outside the table at
  // run time, where destructuring undefined would throw.
  const { label, tone } = RUN_META[status] ?? RUN_META.queued;
  return (
    <StatusPill dot tone={tone}>
      {label}
    </StatusPill>
  );
}

/**
 * The `Record` type makes a new trigger kind a compile error until it has an icon here.
 */
const TRIGGER_ICONS: Record<TriggerKind, LucideIcon> = {
  manual: Hand,
  schedule: CalendarClock,
  composio_event: Webhook,
};

export function TriggerIcon({ kind, size = 14 }: { kind: TriggerKind; size?: number }) {
  const Icon = TRIGGER_ICONS[kind] ?? CalendarClock;
  return <Icon size={size} className="shrink-0" />;
}
