import type { Entitlements, TokenSums, TokenUsageReport } from '../../common/api/keys';
import type { Database } from '../core/database';
import type { Workspace } from '../workspaces/workspace-of';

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
  const byModel = db
    .prepare<unknown[], TokenSums & { modelId: string; backend: string; surface: string }>(
      `SELECT model_id AS modelId, backend, surface, sum(input_tokens) AS inputTokens,
         sum(output_tokens) AS outputTokens, count(*) AS turns, sum(cost_cents) AS costCents
       FROM usage WHERE org_id = ? AND at >= ?
       GROUP BY model_id, backend, surface ORDER BY sum(input_tokens) + sum(output_tokens) DESC`,
    )
    .all(orgId, Date.now() - days * 24 * 60 * 60 * 1000);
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

/** A server that people run themselves sets no limits and charges nothing, so there is no wallet either. */
export function entitlements(db: Database, workspace: Workspace, person: { id: string }): Entitlements {
  // Guests who were invited to a room count too; who may only watch in all of them is a viewer.
  const counted = db
    .prepare<
      unknown[],
      Record<'drivers' | 'viewers' | 'activeRooms' | 'concurrentSandboxes' | 'ownedWorkspaces', number>
    >(
      `WITH people AS (
         SELECT person_id, max(drives) AS drives FROM (
           SELECT person_id, 1 AS drives FROM members WHERE org_id = @org
           UNION ALL SELECT m.person_id, m.role <> 'viewer' FROM room_members m JOIN rooms r ON r.id = m.room_id
             WHERE r.org_id = @org)
         GROUP BY person_id),
       cloud AS (
         SELECT s.room_id, s.status FROM seats s JOIN rooms r ON r.id = s.room_id
         WHERE r.org_id = @org AND r.status = 'active' AND s.runtime = 'cloud' AND s.status <> 'stopped')
       SELECT (SELECT count(*) FROM people WHERE drives) AS drivers,
         (SELECT count(*) FROM people WHERE NOT drives) AS viewers,
         (SELECT count(DISTINCT room_id) FROM cloud) AS activeRooms,
         (SELECT count(*) FROM cloud WHERE status = 'running') AS concurrentSandboxes,
         (SELECT count(*) FROM members m JOIN orgs o ON o.id = m.org_id
          WHERE m.person_id = @person AND m.role = 'owner' AND o.personal_of IS NULL) AS ownedWorkspaces`,
    )
    .get({ org: workspace.id, person: person.id })!;
  return {
    plan: 'free',
    canCreditWallet: false,
    limits: { allowOverage: true },
    usage: {
      ...counted,
      issueRunsToday: 0,
      swarmsThisWeek: 0,
      sandboxMinutesUsed: 0,
    },
  };
}
