/** The words in which automations, their triggers and their runs are shown. */
import {
  AUTOMATION_MODES,
  type AutomationMode,
  type AutomationRunStatus,
  type AutomationTrigger,
} from '../../../common/automations';
import type { BadgeTone } from '../../kit/badge';
import type { PillTone } from '../../kit/settings/status-pill';
import { formatter } from '../../lib/format-date';

export const MODE_META: Record<AutomationMode, { label: string; description: string; tone: BadgeTone }> = {
  auto: {
    label: 'Automatic',
    description: 'Runs tools on its own, including sends. A member’s may wait for approval.',
    tone: 'neutral',
  },
  approval: {
    label: 'Ask first',
    description: 'Writes are drafted for you to review and send. The run keeps going.',
    tone: 'warning',
  },
  suggest_only: { label: 'Suggest only', description: 'Read-only runs that return a recommendation.', tone: 'accent' },
};

/**
 * The options follow the order of `AUTOMATION_MODES`, not that of the table above.
 */
export const MODE_OPTIONS = AUTOMATION_MODES.map((value) => ({ value, ...MODE_META[value] }));

export const RUN_META: Record<AutomationRunStatus, { label: string; tone: PillTone }> = {
  queued: { label: 'Queued', tone: 'muted' },
  running: { label: 'Running', tone: 'accent' },
  awaiting_approval: { label: 'Needs approval', tone: 'warning' },
  completed: { label: 'Completed', tone: 'success' },
  failed: { label: 'Failed', tone: 'danger' },
  cancelled: { label: 'Cancelled', tone: 'muted' },
};

const DAY_LABELS: Record<string, string> = {
  SU: 'Sun',
  MO: 'Mon',
  TU: 'Tue',
  WE: 'Wed',
  TH: 'Thu',
  FR: 'Fri',
  SA: 'Sat',
};

export const withoutRrulePrefix = (rule: string): string => rule.replace(/^RRULE:/i, '');

/**
 * Splits a rule into its parts, in upper case so that later lookups ignore case:
 * 'freq=daily;byhour=7' gives FREQ 'DAILY' and BYHOUR '7'. If a key is repeated, the last one
 * wins.
 */
function rruleParts(rule: string): Record<string, string> {
  const pairs = withoutRrulePrefix(rule)
    .toUpperCase()
    .split(';')
    .map((token) => token.split('=', 2).map((side) => side.trim()));
  // Drops tokens without a key or without '='. 'BYHOUR=' stays, with an empty value.
  return Object.fromEntries(pairs.filter(([key, value]) => key && value !== undefined));
}

const wholeUpTo = (text: string | undefined, most: number): number | null => {
  // The test for empty text matters because `Number('')` is 0, which would turn 'BYHOUR=' into
  // midnight.
  const value = text ? Number(text) : Number.NaN;
  return Number.isInteger(value) && value >= 0 && value <= most ? value : null;
};

/**
 * Without a valid hour there is no time at all, whereas a missing or invalid minute counts as 0:
 * hour 7 with minute 75 gives '07:00'.
 */
function timeLabel({ BYHOUR, BYMINUTE }: Record<string, string>): string {
  const hour = wholeUpTo(BYHOUR, 23);
  if (hour === null) return '';
  return [hour, wholeUpTo(BYMINUTE, 59) ?? 0].map((part) => String(part).padStart(2, '0')).join(':');
}

/**
 * `flatMap` removes the empty arrays that blank entries become, so '1,,15' yields '1' and '15'.
 */
const entriesOf = (list = '') => list.split(',').flatMap((entry) => entry.trim() || []);
const onDays = (days: string[]) => (days.length > 0 ? ` on ${days.join(', ')}` : '');

/** What the label of each frequency tells, or what changes nothing. */
const TOLD = ['FREQ', 'INTERVAL', 'BYHOUR', 'BYMINUTE', 'BYSECOND', 'WKST'];
/**
 * The one day part that the label of each frequency can put into words.
 */
const DAYS: Record<string, string> = { WEEKLY: 'BYDAY', MONTHLY: 'BYMONTHDAY' };

export function scheduleLabel(rule?: string | null): string {
  if (!rule) return 'No schedule';
  const parts = rruleParts(rule);
  // A part that the label would leave out changes when the automation runs, so the rule itself is
  // shown. FREQ=DAILY with BYDAY=MO ends here, because a daily label has no place for days.
  if (Object.keys(parts).some((part) => !TOLD.includes(part) && part !== DAYS[parts.FREQ ?? ''])) {
    return withoutRrulePrefix(rule);
  }
  // A missing interval becomes NaN, which fails every `> 1` below and so reads as the plain
  // frequency.
  const interval = Number(parts.INTERVAL);
  const time = timeLabel(parts);
  // An empty time stays an empty string, so `at` can be appended without a check.
  const at = time && ` at ${time}`;
  switch (parts.FREQ) {
    case 'DAILY':
      return (interval > 1 ? `Every ${interval} days` : 'Daily') + at;
    case 'WEEKLY': {
      // An entry that is not a plain weekday, such as '1TU', is shown as it stands.
      const days = entriesOf(parts.BYDAY).map((day) => DAY_LABELS[day] ?? day);
      if (days.length === 7) return `Daily${at}`;
      return (interval > 1 ? `Every ${interval} weeks` : 'Weekly') + onDays(days) + at;
    }
    case 'MONTHLY': {
      const days = entriesOf(parts.BYMONTHDAY).map((day) => `day ${day}`);
      return `Monthly${onDays(days)}${at}${interval > 1 ? `, every ${interval} months` : ''}`;
    }
    default:
      // Other frequencies, and rules without one, are shown as written, in their own case and
      // without the prefix.
      return withoutRrulePrefix(rule);
  }
}

const BRANDS = new Map(['GitHub', 'GitLab', 'Gmail'].map((name) => [name.toLowerCase(), name]));

export function eventTriggerLabel(slug?: string | null): string {
  // 'GITHUB_PULL_REQUEST_EVENT' becomes four lower-case words, of which only a known brand gets
  // its own spelling back: 'GitHub pull request event'. A slug of separators alone leaves no words
  // and falls through to the general text.
  const words = (slug ?? '')
    .toLowerCase()
    .split(/[_-]+/)
    .flatMap((word) => word.trim() || []);
  const label = words.map((word) => BRANDS.get(word) ?? word).join(' ');
  return label ? label[0]!.toUpperCase() + label.slice(1) : 'When something happens';
}

export function triggerTitle({ kind, scheduleRrule, composioTriggerSlug }: AutomationTrigger): string {
  if (kind === 'manual') return 'Manual run';
  return kind === 'schedule' ? scheduleLabel(scheduleRrule) : eventTriggerLabel(composioTriggerSlug);
}

export const nextRunSuffix = (nextRunAt?: number | null): string =>
  nextRunAt ? ` · next ${formatDateTime(nextRunAt)}` : '';

/**
 * Only schedules show a timezone and a next run. Event triggers get an empty subtitle.
 */
export function triggerSubtitle({ kind, scheduleTimezone = '', nextRunAt }: AutomationTrigger): string {
  if (kind === 'manual') return 'Start this automation from the Run now button.';
  return kind === 'schedule' ? scheduleTimezone + nextRunSuffix(nextRunAt) : '';
}

const dateTime = formatter({ month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' });

/**
 * A time of 0 counts as missing, like null.
 */
export const formatDateTime = (time?: number | null): string => (time ? dateTime(time) : '—');

/** Up to now while there is no end. */
export function formatDuration(start?: number | null, end?: number | null): string {
  if (!start) return '—';
  // A negative span is raised to 0. Rounding comes before the split into units, so the seconds
  // shown stay below 60.
  const seconds = Math.round(Math.max(0, (end || Date.now()) - start) / 1000);
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return `${seconds}s`;
  // From an hour on the seconds are left out: 90,060 seconds are 1501 minutes, shown as '25h 1m'.
  return minutes < 60 ? `${minutes}m ${seconds % 60}s` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

/**
 * The first match wins, so the order ranks the colours: a kind with both 'approval' and 'expired'
 * in it gets the danger dot, and one with 'trigger' and 'created' the success dot.
 */
const EVENT_DOTS: [RegExp, string][] = [
  [/failed|expired/, 'bg-danger'],
  [/approval/, 'bg-warning'],
  [/completed|created/, 'bg-success'],
  [/queued|fired|trigger/, 'bg-accent'],
];

export const eventDotClass = (kind: string): string =>
  EVENT_DOTS.find(([words]) => words.test(kind))?.[1] ?? 'bg-faint';
