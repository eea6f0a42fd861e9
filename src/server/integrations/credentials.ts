import { unescape as decode } from 'node:querystring';
import { usesDefaultHostedMcp } from '../../common/integration-catalog';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { perServer } from '../core/per-server';
import {
  type ConnectionRow,
  connectionById,
  isCurrent,
  sealedColumns,
  secretOf,
  setHealth,
  updateConnection,
} from './connection';
import { addressGuard } from './outside/address-guard';
import { fetchTokens } from './outside/oauth';
import type { Endpoint } from './outside/session';

export interface Credentials {
  /** As it was pasted, or the access token of an OAuth sign-in; empty for a server without one. */
  token: string;
  /** What the connection's own server is sent. */
  headers: Record<string, string>;
  url: URL;
  /** Whether the token is one of the vendor's, rather than of a custom or self-hosted server. */
  isVendorHosted: boolean;
}

export function requireSecret(ctx: ServerContext, row: ConnectionRow | undefined) {
  if (!row) throw conflict('That connection doesn’t exist any more.');
  const secret = secretOf(ctx, row);
  if (!secret) throw conflict('The stored credential can’t be read any more. Disconnect it and connect it again.');
  return secret;
}

/**
 * A connection's credentials, for server code only: never put them into an answer, a log or a run. It checks no right;
 * `grantsFor` says which connections somebody may use.
 */
export function credentialsOf(ctx: ServerContext, connectionId: string): Credentials {
  const row = connectionById(ctx.db, connectionId);
  const secret = requireSecret(ctx, row);
  const url = new URL(secret.url);
  const token = 'token' in secret ? secret.token : secret.oauth.tokens!.access_token;
  const header = secret.header.toLowerCase();
  const namesScheme = /^\S+ /.test(token);
  const headers: Record<string, string> = {};
  if (token) headers[header] = header === 'authorization' && !namesScheme ? `Bearer ${token}` : token;
  if (url.username) {
    headers.authorization ??= `Basic ${Buffer.from(decode(`${url.username}:${url.password}`)).toString('base64')}`;
  }
  url.username = url.password = '';
  return { token, headers, url, isVendorHosted: usesDefaultHostedMcp(row!.provider, secret.url) };
}

/** A refresh token may be good only once, so calls that are refused together share one refresh. */
const refreshing = perServer(() => new Map<string, Promise<void>>());

async function refresh(ctx: ServerContext, row: ConnectionRow, refused: Record<string, string>): Promise<boolean> {
  const secret = requireSecret(ctx, connectionById(ctx.db, row.id));
  if (!('oauth' in secret)) return false;
  const { url, headers } = credentialsOf(ctx, row.id);
  if (headers.authorization !== refused.authorization) return true;
  const shared =
    refreshing(ctx).get(row.id) ??
    fetchTokens(ctx, url, secret.oauth)
      .then(
        (oauth) => {
          if (isCurrent(ctx.db, row)) updateConnection(ctx.db, row.id, sealedColumns(ctx, { ...secret, oauth }));
        },
        (error: Error) => {
          setHealth(ctx, row, error.message);
          throw error;
        },
      )
      .finally(() => refreshing(ctx).delete(row.id));
  refreshing(ctx).set(row.id, shared);
  await shared;
  return true;
}

export function endpointOf(ctx: ServerContext, row: ConnectionRow): Endpoint {
  const { url } = credentialsOf(ctx, row.id);
  return {
    url,
    guard: addressGuard(ctx, url),
    headers: () => credentialsOf(ctx, row.id).headers,
    refresh: (refused) => refresh(ctx, row, refused),
  };
}
