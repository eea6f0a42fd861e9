import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { Failure } from '../core/failure';
import { perServer } from '../core/per-server';
import { appRequest } from './app-request';
import { deleteInstallationEverywhere, installationIdOf } from './installation';

/** A token is replaced this long before it ends, so that whoever got it can finish their requests. */
const MARGIN_MS = 5 * 60_000;

const accessToken = z.object({ token: z.string().min(1), expires_at: z.iso.datetime({ offset: true }) });

interface CachedToken {
  token: Promise<string | null>;
  /** Infinity while GitHub is being asked, so that all callers share one request. */
  goodUntil: number;
}

/** By installation, and in memory only. */
const tokens = perServer(() => new Map<number, CachedToken>());

async function requestToken(ctx: ServerContext, id: number) {
  const { status, body } = await appRequest(ctx, 'POST', `/app/installations/${id}/access_tokens`);
  if (status === 404) {
    deleteInstallationEverywhere(ctx.db, id);
    return null;
  }
  if (status === 403)
    throw new Failure(502, 'GitHub refuses the Nuvra App on that account. It may be suspended there.');
  const granted = accessToken.safeParse(body);
  if (!granted.success) throw new Failure(502, 'GitHub gave the Nuvra App no access. Try again later.');
  return granted.data;
}

/** The App's short-lived token, for posting reviews and comments in its name. Null where it isn't installed. */
export async function githubAppToken(ctx: ServerContext, orgId: string): Promise<string | null> {
  const id = installationIdOf(ctx.db, orgId);
  if (id === undefined || !ctx.config.githubApp) return null;
  const cached = tokens(ctx).get(id);
  if (cached && cached.goodUntil > Date.now()) return cached.token;
  const asked = requestToken(ctx, id);
  const entry: CachedToken = { token: asked.then((granted) => granted?.token ?? null), goodUntil: Infinity };
  tokens(ctx).set(id, entry);
  const keepFor = (granted: Awaited<typeof asked>) => {
    entry.goodUntil = granted ? Date.parse(granted.expires_at) - MARGIN_MS : 0;
  };
  asked.then(keepFor, () => keepFor(null));
  return entry.token;
}
