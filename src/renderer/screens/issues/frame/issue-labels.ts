/** How an issue's values read on its screens. */

import type { Issue, IssuePriority } from '../../../../common/issues';
import { formatDateAndTime } from '../../../lib/format-date';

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

const NOT_IN = { open: 'Pull request open', merged: undefined, closed: 'Pull request closed', reverted: 'Reverted' };

/** Why a finished issue's change isn't in the repository. */
export const whyNotIn = ({ status, prState }: Pick<Issue, 'status' | 'prState'>): string | undefined =>
  status === 'done' && prState ? NOT_IN[prState] : undefined;

export const issueKey = ({ id, externalIdentifier }: Pick<Issue, 'id' | 'externalIdentifier'>): string =>
  externalIdentifier || id.slice(0, 8);

export const formatWhen = (time: number | null | undefined): string => (time ? formatDateAndTime(time) : '—');

export function humanizeKind(kind: string): string {
  const words = kind.replace(/[_.-]+/g, ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
