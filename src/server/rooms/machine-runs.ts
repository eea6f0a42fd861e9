import { type MachineRun, machineRunEndpoints } from '../../common/api/machines';
import type { App, ServerContext } from '../core/app';
import { serve } from '../core/serve';
import { machineFor } from '../machines/machine';
import { roomAccess } from './room';

/** What a machine works on, in the rooms that the caller may open: seeing a machine gives no right to a room's name. */
export function machineRunRoutes(api: App, { db }: ServerContext): void {
  serve(api, machineRunEndpoints, {
    'GET /machines/:id/runs': ({ person, params }) => ({
      runs: db
        .prepare<[string], MachineRun>(
          `SELECT r.room_id AS roomId, o.name AS roomName, r.agent_id AS agentId, s.label AS agentLabel
           FROM runs r JOIN rooms o ON o.id = r.room_id JOIN seats s ON s.id = r.agent_id
           WHERE r.machine_id = ? AND r.ended_at IS NULL GROUP BY r.room_id, r.agent_id ORDER BY min(r.started_at)`,
        )
        .all(machineFor(db, person, params.id).id)
        .filter(({ roomId }) => roomAccess(db, person, roomId)),
    }),
  });
}
