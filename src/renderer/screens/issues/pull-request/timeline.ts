import type { PullRequestBundle, PullRequestComment, PullRequestReview } from '../../../../common/pull-requests';
import { formatDate } from '../../../lib/format-date';
import { cleanBody } from './clean-body';

export type TimelineRow = { at: number /** Cleaned. */; body: string } & (
  | { kind: 'review'; review: PullRequestReview }
  | { kind: 'comment'; comment: PullRequestComment }
);

/** Reviews and comments, oldest first. A review that only carried line comments has no row: they have theirs. */
export function buildTimeline({ reviews, comments }: Pick<PullRequestBundle, 'reviews' | 'comments'>): TimelineRow[] {
  const rows: TimelineRow[] = reviews
    .filter(({ body, state }) => body.trim() || state !== 'COMMENTED')
    .map((review) => ({ kind: 'review', at: review.submittedAt ?? 0, body: cleanBody(review.body), review }));
  for (const comment of comments) {
    const body = cleanBody(comment.body);
    if (body) rows.push({ kind: 'comment', at: comment.createdAt, body, comment });
  }
  return rows.sort((a, b) => a.at - b.at);
}

/** Gives the date after a month, and nothing without a time. */
export function timeAgo(time: number | null | undefined): string {
  if (!time) return '';
  const minutes = Math.round((Date.now() - time) / 60_000);
  const hours = Math.round(minutes / 60);
  const days = Math.round(hours / 24);
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  if (hours < 24) return `${hours}h ago`;
  return days < 30 ? `${days}d ago` : formatDate(time);
}

export const isBot = (login: string): boolean => /bot\]?$/i.test(login);
