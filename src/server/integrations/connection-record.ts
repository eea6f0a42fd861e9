import { usesDefaultHostedMcp } from '../../common/integration-catalog';
import type { IntegrationConnection, IntegrationConnections } from '../../common/integrations';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { type ConnectionRow, connectionsFor, personName, secretOf } from './connection';
import { toolRecords } from './connection-tool';
import { policyOf, whyNotAllowed } from './policy';

const EXPIRING_MS = 7 * 24 * 3_600_000;

/** What every member may know of a connection. */
function publicRecord(db: Database, row: ConnectionRow): IntegrationConnection {
  const isExpiring = row.expires_at !== null && row.expires_at - Date.now() < EXPIRING_MS;
  return {
    id: row.id,
    provider: row.provider,
    scope: row.scope,
    userId: row.person_id,
    userName: personName(db, row.person_id),
    label: row.label,
    tokenHint: '',
    tools: [],
    teamAccess: row.team_access,
    securityReviewed: row.reviewed === 1,
    health: row.health === 'healthy' && isExpiring ? 'expiring' : row.health,
    lastError: row.last_error ?? undefined,
    lastCheckedAt: row.checked_at ?? undefined,
    expiresAt: row.expires_at,
  };
}

export function connectionRecord(ctx: ServerContext, row: ConnectionRow): IntegrationConnection {
  const secret = secretOf(ctx, row);
  const url = secret && !usesDefaultHostedMcp(row.provider, secret.url) ? new URL(secret.url) : null;
  return {
    ...publicRecord(ctx.db, row),
    tokenHint: row.token_hint,
    tools: toolRecords(ctx.db, row.id),
    refusal: whyNotAllowed(policyOf(ctx.db, row.org_id), row),
    ...(url && { mcpUrl: url.origin + url.pathname }),
  };
}

export function listConnections(ctx: ServerContext, orgId: string, personId: string): IntegrationConnections {
  const usable = connectionsFor(ctx.db, orgId, personId).map((row) => connectionRecord(ctx, row));
  const others = ctx.db
    .prepare<string[], ConnectionRow>(
      "SELECT * FROM connections WHERE org_id = ? AND scope = 'personal' AND person_id <> ? ORDER BY rowid",
    )
    .all(orgId, personId);
  return {
    org: usable.filter(({ scope }) => scope === 'org'),
    personal: usable.filter(({ scope }) => scope === 'personal'),
    teammates: others.map((row) => publicRecord(ctx.db, row)),
  };
}
