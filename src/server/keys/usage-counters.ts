import type { Entitlements, PlanUsage } from '../../common/api/keys';
import { perServer } from '../core/per-server';

/** Counts, from what is stored, one feature's share of what a workspace uses. */
export type UsageCounter = (orgId: string, personId: string) => PlanUsage;

/** Each feature adds its own in `register`. */
export const usageCounters = perServer<UsageCounter[]>(() => []);

/** The limits that a workspace has set for itself, each from the feature that keeps to it. */
export const usageLimits = perServer<((orgId: string) => Entitlements['limits'])[]>(() => []);
