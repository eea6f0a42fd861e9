import type { ReviewPing } from '../../../common/rooms';

/** Whom a review request is for. */
export function targetsLabel({ targets }: Pick<ReviewPing, 'targets'>): string {
  if (targets === 'everyone') return 'everyone';
  return `${targets.length} ${targets.length === 1 ? 'member' : 'members'}`;
}
