import type { PlanUsage } from '../../common/api/keys';
import type { Database } from '../core/database';

/** Guests who were invited to a room count too; who may only watch in all of them is a viewer. */
export const countRoomUsage = (db: Database, orgId: string): PlanUsage =>
  db
    .prepare<[{ org: string }], PlanUsage>(
      `WITH people AS (
         SELECT person_id, max(drives) AS drives FROM (
           SELECT person_id, 1 AS drives FROM members WHERE org_id = @org
           UNION ALL SELECT m.person_id, m.role <> 'viewer' FROM room_members m JOIN rooms r ON r.id = m.room_id
             WHERE r.org_id = @org)
         GROUP BY person_id),
       cloud AS (
         SELECT s.room_id FROM seats s JOIN rooms r ON r.id = s.room_id
         WHERE r.org_id = @org AND r.status = 'active' AND s.runtime = 'cloud' AND s.status <> 'stopped')
       SELECT (SELECT count(*) FROM people WHERE drives) AS drivers,
         (SELECT count(*) FROM people WHERE NOT drives) AS viewers,
         (SELECT count(DISTINCT room_id) FROM cloud) AS activeRooms`,
    )
    .get({ org: orgId })!;
