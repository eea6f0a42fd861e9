import { isDeepStrictEqual } from 'node:util';
import type { KeyProvider } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { keysOf } from '../keys/backend-keys';
import { choosesPlan } from '../keys/sign-in-modes';
import { machineById } from '../machines/machine';
import { roomAccess, roomById } from './room';
import type { SeatRow } from './seat';

/** How the tools are given each provider's key. */
const VARIABLES: Record<KeyProvider, string[]> = {
  cursor: ['CURSOR_API_KEY'],
  anthropic: ['ANTHROPIC_API_KEY'],
  openai: ['OPENAI_API_KEY', 'CODEX_API_KEY'],
};
/** Other ways of the machine to be signed in, which would go before a key. */
const OTHER_SIGN_INS: Partial<Record<KeyProvider, string[]>> = {
  anthropic: ['ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN'],
};

/** Whether a cloud agent works on the plan of its room's owner, to which people sign its tool in by hand. */
export const runsOnPlan = (db: Database, seat: SeatRow): boolean =>
  seat.runtime === 'cloud' && choosesPlan(db, roomById(db, seat.room_id)!.owner_id, seat.backend);

/**
 * The keys that go along with a run; blank ones take the machine's own away. An agent that uses the machine's own
 * sign-in gets none, unless the machine is one of a team that pays for everyone.
 */
export function runKeys(
  ctx: ServerContext,
  seat: SeatRow,
  orgId: string,
  { withOwn = true } = {},
): Record<string, string> {
  // A key would go before the plan.
  if (runsOnPlan(ctx.db, seat)) return {};
  const machine = seat.machine_id ? machineById(ctx.db, seat.machine_id) : undefined;
  const onlyTeamKeys = machine?.org_id === orgId && machine.key_policy === 'team_keys';
  if (seat.auth_mode === 'cli' && !onlyTeamKeys) return {};
  // In a team "server" means the shared key, whoever added the agent; a personal workspace has only its person's.
  const isShared = onlyTeamKeys || (seat.auth_mode === 'server' && !orgId.startsWith('pers_'));
  // Who has left the room takes their keys along.
  const isThere = () => roomAccess(ctx.db, { id: seat.created_by }, seat.room_id) !== null;
  const env: Record<string, string> = {};
  for (const { provider, key } of keysOf(
    ctx,
    seat.backend,
    withOwn && !isShared && isThere() ? seat.created_by : '',
    orgId,
  )) {
    if (!key && !onlyTeamKeys) continue;
    for (const name of VARIABLES[provider]) env[name] = key ?? '';
    for (const name of OTHER_SIGN_INS[provider] ?? []) env[name] = '';
  }
  return env;
}

/** The keys for a person's shell beside an agent. Whoever shares a shell can echo them, so `isOwn` ones need a private one. */
export function shellKeys(ctx: ServerContext, seat: SeatRow, orgId: string, personId: string) {
  const shared = runKeys(ctx, seat, orgId, { withOwn: false });
  const env = personId === seat.created_by ? runKeys(ctx, seat, orgId) : shared;
  return { env, isOwn: !isDeepStrictEqual(env, shared) };
}
