import { isPersonalOrganizationId } from '../../common/workspaces';
import type { Database } from '../core/database';
import { automationOf, purposeOf } from './automation-terms';
import type { RunOriginName, RunRow } from './run';

/** Whose words a run works by: only its person's own, others' of the workspace too, or also a stranger's. */
export type OrdersBy = 'person' | 'team' | 'outside';

const ORDERS: Record<RunOriginName, (db: Database, run: RunRow) => OrdersBy> = {
  /** Each message brings what its writer has. */
  room: () => 'person',
  /** Fixed with its instructions when it begins. Runs from before that was noted had nobody else's. */
  automation: (_, run) => (automationOf(run)?.hasOwnOrders === false ? 'team' : 'person'),
  /** People may edit its writeup at any time, and what an attempt was given of it counts to its end. */
  issue(db, { room_id, person_id }) {
    const issue = db
      .prepare<[string], { text_by: string | null; linear_id: string | null; isMixed: number }>(
        'SELECT text_by, linear_id, ifnull(job_id = mixed_job_id, 0) AS isMixed FROM issues WHERE id = ?',
      )
      .get(room_id);
    if (issue?.linear_id) return 'outside';
    return issue?.text_by && issue.text_by === person_id && !issue.isMixed ? 'person' : 'team';
  },
  /** In a team others direct it too. */
  swarm: (_, { org_id }) => (isPersonalOrganizationId(org_id) ? 'person' : 'team'),
};

export const ordersOf = (db: Database, run: RunRow): OrdersBy => ORDERS[purposeOf(run)](db, run);

/**
 * The one rule on whose rights a run has. Only while all its orders are its person's own does it have that person's own
 * and borrowed connections and their private docs; else it has what the team shares. Orders are what it works by, such
 * as a message, instructions or a goal; what it reads besides is marked as others' words. Asked at every use, since
 * orders change while a run goes on.
 */
export const hasOwnOrders = (db: Database, run: RunRow): boolean => ordersOf(db, run) === 'person';
