/** How an issue's values read on its screens. */
import type { Issue, IssuePriority } from '../../../../common/issues';

export const PRIORITY_LABEL: Record<IssuePriority, string> = {
  urgent: 'Urgent',
  high: 'High',
  medium: 'Medium',
  low: 'Low',
  none: 'No priority',
};

export const repoName = (url: string): string => url.replace(/^https?:\/\/github\.com\//i, '').replace(/\.git$/, '');

export function prLabel(url: string | null | undefined): string | undefined {
  const number = /\/pull\/(\d+)/.exec(url ?? '')?.[1];
  return number && `#${number}`;
}

export const issueKey = ({ id, externalIdentifier }: Pick<Issue, 'id' | 'externalIdentifier'>): string =>
  externalIdentifier || id.slice(0, 8);

// Making a formatter costs more than drawing a row.
const DAY = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' });
const MOMENT = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});

export const formatDate = (time: number): string => DAY.format(time);
export const formatWhen = (time: number | null | undefined): string => (time ? MOMENT.format(time) : '—');

export function humanizeKind(kind: string): string {
  const words = kind.replace(/[_.-]+/g, ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
