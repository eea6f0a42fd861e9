import { oneLine } from '../../common/shorten';
import type { Database } from '../core/database';
import { maskSecrets } from '../masking/mask-secrets';
import { isRunOffRecord } from '../memory/off-record';
import type { SeatRow } from '../rooms/seat';
import { messageIn } from '../runs/messages';
import { latestRunOf, type RunRow } from '../runs/run';
import { isHidden } from './briefing';
import { detailsOf } from './prompt';

const MAX_FOCUS = 120;

/** What an agent works on, in one line. Masked before it is cut, which could leave half of a secret. */
export const focusIn = (text: string): string =>
  maskSecrets(oneLine(text.slice(0, 10 * MAX_FOCUS))).slice(0, MAX_FOCUS);

/** Whether other agents and GitHub learn nothing of what it was asked, which was off the record. */
export function isRunHidden(db: Database, run: RunRow): boolean {
  const asked = messageIn(db, run.room_id, detailsOf(run).messageId ?? '')?.message;
  return isRunOffRecord(db, run) || (asked !== undefined && isHidden(db, asked));
}

/** The same for other agents. */
export function openFocusOf(db: Database, { room_id, id, focus }: SeatRow): string | null {
  const run = latestRunOf(db, room_id, id);
  return run && isRunHidden(db, run) ? null : focus;
}
