import type { ReviewPing } from '../../../common/rooms';
import { counted } from '../../lib/counted';

/** Whom a review request is for. */
export const targetsLabel = ({ targets }: Pick<ReviewPing, 'targets'>): string =>
  targets === 'everyone' ? targets : counted(targets.length, 'member');
