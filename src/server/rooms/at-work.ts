import type { ServerContext } from '../core/app';
import { liveRunsOn } from '../runs/live-run';
import { seatsOf } from './seat';

const withoutEnd = (folder: string) => `${folder.replaceAll('\\', '/').replace(/\/+$/, '')}/`;

/** The names of the agents that work in a folder of a machine right now, around it or in a part of it, from whatever session. */
export function agentsAtWork(ctx: ServerContext, roomId: string, machineId: string, folder: string): string[] {
  const place = withoutEnd(folder);
  const seats = seatsOf(ctx.db, roomId);
  return (
    liveRunsOn(ctx, machineId)
      .map(({ row }) => ({ ...row, folder: withoutEnd(row.folder) }))
      .filter((run) => run.folder.startsWith(place) || place.startsWith(run.folder))
      // What agents of other sessions are called is for the people there.
      .map((run) => seats.find(({ id }) => run.room_id === roomId && id === run.agent_id)?.label ?? 'Another agent')
  );
}
