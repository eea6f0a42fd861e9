import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { LINEAR_API } from '../core/config';
import { conflict, Failure } from '../core/failure';
import { credentialsOf } from './credentials';

const envelope = z.object({
  data: z.unknown().optional(),
  errors: z
    .array(z.object({ message: z.string(), extensions: z.object({ type: z.string().optional() }).optional() }))
    .default([]),
});

/** Linear's answer that what was asked for isn't there. */
export class NotInLinear extends Failure {}

/** No other ticket would fare better. */
export class LinearUnusable extends Failure {}

/** Asks Linear's API with a connection's key. Who may use the connection is for the caller to check. */
export function linearApi(ctx: ServerContext, connectionId: string) {
  const { token: key, isVendorHosted } = credentialsOf(ctx, connectionId);
  // The secret of somebody's own server isn't Linear's to see.
  if (!isVendorHosted && ctx.config.linearApi === LINEAR_API) {
    throw conflict(
      'That Linear connection leads to a server of its own. Connect Linear with an API key under Integrations.',
    );
  }

  return async <T>(query: string, variables: object, schema: z.ZodType<T>): Promise<T> => {
    const response = await fetch(ctx.config.linearApi, {
      method: 'POST',
      // An API key goes without "Bearer".
      headers: { Authorization: key, 'Content-Type': 'application/json' },
      body: JSON.stringify({ query, variables }),
      redirect: 'error',
      signal: AbortSignal.timeout(30_000),
    }).catch(() => {
      throw new LinearUnusable(502, 'Linear can’t be reached right now. Try again later.');
    });
    // Failures also come with status 200.
    const { data, errors = [] } = envelope.safeParse(await response.json().catch(() => null)).data ?? {};
    const [error] = errors;
    const type = error?.extensions?.type;
    if (type === 'authentication error' || response.status === 401) {
      throw new LinearUnusable(
        409,
        'Linear no longer accepts the connection’s key. Connect Linear again under Integrations.',
      );
    }
    if (type === 'ratelimited' || response.status === 429) {
      throw new LinearUnusable(502, 'Linear’s rate limit is used up. Try again later.');
    }
    if (error) {
      const Kind = /not found|could not find/i.test(error.message) ? NotInLinear : Failure;
      throw new Kind(409, `Linear: ${error.message.replaceAll(key, '***')}`);
    }
    const parsed = schema.safeParse(data);
    if (!parsed.success) throw new Failure(502, 'Linear’s answer can’t be read. Try again later.');
    return parsed.data;
  };
}
