import { MINUTE_MS } from '../../common/durations';
import { codesIn } from '../core/codes';
import type { Database } from '../core/database';

/** What a code is good for, and for how long. */
const LIFETIMES = {
  'open-app': 5 * MINUTE_MS,
  'confirm-email': 7 * 24 * 60 * MINUTE_MS,
  'new-password': 60 * MINUTE_MS,
};
export type CodePurpose = keyof typeof LIFETIMES;

const codes = codesIn<{ person_id: string; purpose: CodePurpose }>('one_time_codes');

/** A code that works once for this person. */
export const issueCode = (db: Database, personId: string, purpose: CodePurpose): string =>
  codes.issue(db, { person_id: personId, purpose }, LIFETIMES[purpose]);

/** Whose code it is, without using it up. Null for an unknown, used or expired one. */
export function ownerOfCode(db: Database, code: string, purpose: CodePurpose): string | null {
  const row = codes.find(db, code);
  return row?.purpose === purpose ? row.person_id : null;
}

/** Uses the code up and says whose it was. */
export function claimCode(db: Database, code: string, purpose: CodePurpose): string | null {
  const owner = ownerOfCode(db, code, purpose);
  if (owner) codes.remove(db, code);
  return owner;
}
