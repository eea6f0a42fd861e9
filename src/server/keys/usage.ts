/*
 * Records what finished model turns used and reports it for a workspace. `recordUsage` adds one
 * row for each turn, and `tokenUsage` sums those rows by model, backend and surface.
 * `entitlements` works apart from that table: it merges the counts and limits that other features
 * have registered for this server.
 */
import type { Entitlements, TokenSums, TokenUsageReport } from '../../common/api/keys';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { type Workspace, workspacesOf } from '../workspaces/workspace-of';
import { usageCounters, usageLimits } from './usage-counters';

/**
 * The field names are also the named parameters of the INSERT in `recordUsage`, so renaming one
 * means changing both.
 */
export interface Turn {
  orgId: string;
  personId: string | null;
  modelId: string;
  backend: string;
  surface: 'room' | 'issue' | 'automation' | 'swarm' | 'ask' | 'nuvra_model';
  inputTokens: number;
  outputTokens: number;
  /** 0 when the backend reported none. */
  costCents: number;
}

/** Counts a finished turn of a model. */
export function recordUsage(db: Database, turn: Turn): void {
  db.prepare(
    `INSERT INTO usage (org_id, person_id, model_id, backend, surface, input_tokens, output_tokens, cost_cents, at)
     VALUES (@orgId, @personId, @modelId, @backend, @surface, @inputTokens, @outputTokens, @costCents, @now)`,
  ).run({ ...turn, now: Date.now() });
}

export function tokenUsage(db: Database, orgId: string, days: number): TokenUsageReport {
  // The window rolls back from this moment and not from midnight: 7 days are 604,800,000 ms. The
  // index on `org_id` and `at` fits this filter.
  const byModel = db
    .prepare<unknown[], TokenSums & { modelId: string; backend: string; surface: string }>(
      `SELECT model_id AS modelId, backend, surface, sum(input_tokens) AS inputTokens,
         sum(output_tokens) AS outputTokens, count(*) AS turns, sum(cost_cents) AS costCents
       FROM usage WHERE org_id = ? AND at >= ?
       GROUP BY model_id, backend, surface ORDER BY sum(input_tokens) + sum(output_tokens) DESC`,
    )
    .all(orgId, Date.now() - days * 24 * 60 * 60 * 1000);
  // Adds up the groups, so the totals agree with the rows below them. Without any usage there are
  // no groups, and each total is 0.
  const sum = (field: keyof TokenSums) => byModel.reduce((total, row) => total + row[field], 0);
  return {
    totals: {
      inputTokens: sum('inputTokens'),
      outputTokens: sum('outputTokens'),
      turns: sum('turns'),
      costCents: sum('costCents'),
    },
    byModel,
  };
}

/** A server that people run themselves sets no limits of its own and charges nothing, so there is no wallet either. */
export function entitlements(ctx: ServerContext, workspace: Workspace, person: { id: string }): Entitlements {
  // The personal workspace doesn't count, nor do those where the person has another role.
  const owned = workspacesOf(ctx.db, person).filter(({ role, isPersonal }) => role === 'owner' && !isPersonal);
  const counts = usageCounters(ctx).map((count) => count(workspace.id, person.id));
  // Later objects win in `Object.assign`: a registered limit may replace `allowOverage`, and two
  // features that use the same name overwrite each other and aren't added up.
  return {
    plan: 'free',
    canCreditWallet: false,
    limits: Object.assign({ allowOverage: true }, ...usageLimits(ctx).map((limits) => limits(workspace.id))),
    usage: Object.assign({ ownedWorkspaces: owned.length }, ...counts),
  };
}
