import { isDeepStrictEqual } from 'node:util';
import { isPersonalOrganizationId } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { choosesPlan } from '../keys/sign-in-modes';
import { keyEnv, usesTeamKeys } from '../runs/key-env';
import { roomAccess, roomById } from './room';
import type { SeatRow } from './seat';

/** Whether a cloud agent works on the plan of its room's owner, to which people sign its tool in by hand. */
export const runsOnPlan = (db: Database, seat: SeatRow): boolean =>
  seat.runtime === 'cloud' && choosesPlan(db, roomById(db, seat.room_id)!.owner_id, seat.backend);

/**
 * The keys that go along with a run; blank ones take the machine's own away. An agent that uses the machine's own
 * sign-in gets none, unless the machine is one of a team that pays for everyone: there a missing key refuses the run.
 */
export function runKeys(
  ctx: ServerContext,
  seat: SeatRow,
  orgId: string,
  { withOwn = true } = {},
): Record<string, string> {
  // A key would go before the plan.
  if (runsOnPlan(ctx.db, seat)) return {};
  const onlyTeamKeys = usesTeamKeys(ctx.db, seat.machine_id);
  if (seat.auth_mode === 'cli' && !onlyTeamKeys) return {};
  // In a team "server" means the shared key, whoever added the agent; a personal workspace has only its person's.
  const isShared = onlyTeamKeys || (seat.auth_mode === 'server' && !isPersonalOrganizationId(orgId));
  // Who has left the room takes their keys along.
  const isThere = () => roomAccess(ctx.db, { id: seat.created_by }, seat.room_id) !== null;
  const personId = withOwn && !isShared && isThere() ? seat.created_by : '';
  return keyEnv(ctx, { backend: seat.backend, personId, orgId, onlyTeamKeys });
}

/** The keys for a person's shell beside an agent. Whoever shares a shell can echo them, so `isOwn` ones need a private one. */
export function shellKeys(ctx: ServerContext, seat: SeatRow, orgId: string, personId: string) {
  const shared = runKeys(ctx, seat, orgId, { withOwn: false });
  const env = personId === seat.created_by ? runKeys(ctx, seat, orgId) : shared;
  return { env, isOwn: !isDeepStrictEqual(env, shared) };
}
