import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';

/** A screen loads while its first connection is on the way, which takes no longer. Later ones have it load again. */
const RECENT_MS = 20_000;

const changedAt = perServer(() => new Map<string, number>());

/** For what open screens are told of. */
export const noteChange = (ctx: ServerContext, orgId: string) => void changedAt(ctx).set(orgId, Date.now());

/** Whether somebody who connects now may have loaded before a change of which they weren't told. */
export const hasRecentChange = (ctx: ServerContext, orgId: string): boolean =>
  Date.now() - (changedAt(ctx).get(orgId) ?? 0) < RECENT_MS;
