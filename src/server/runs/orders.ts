import type { Database } from '../core/database';
import { automationOf, purposeOf } from './automation-terms';
import type { RunOriginName, RunRow } from './run';

/** Whether all that a run of this kind works by was written by the person behind it. */
const ARE_OWN: Record<RunOriginName, (db: Database, run: RunRow) => boolean> = {
  /** Each message brings what its writer has. */
  room: () => true,
  /** Fixed with its instructions when it begins. Runs from before that was noted had nobody else's. */
  automation: (_, run) => automationOf(run)?.hasOwnOrders !== false,
  /** People may edit its writeup at any time. */
  issue: (db, { room_id, person_id }) =>
    person_id !== null && db.prepare('SELECT orders_of FROM issues WHERE id = ?').pluck().get(room_id) === person_id,
  /** In a team others direct it too. */
  swarm: (_, { org_id }) => org_id.startsWith('pers_'),
};

/**
 * The one rule on whose rights a run has. Only while all its orders are its person's own does it have that person's own
 * and borrowed connections and their private docs; else it has what the team shares. Orders are what it works by, such
 * as a message, instructions or a goal; what it reads besides is marked as others' words. Asked at every use, since
 * orders change while a run goes on.
 */
export const hasOwnOrders = (db: Database, run: RunRow): boolean => ARE_OWN[purposeOf(run)](db, run);
