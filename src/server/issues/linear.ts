import { z } from 'zod';
import type { IssuePriority } from '../../common/issues';
import type { ServerContext } from '../core/app';
import { LINEAR_API } from '../core/config';
import { conflict, Failure } from '../core/failure';
import { credentialsOf } from '../integrations/credentials';
import { type Grantee, grantsFor } from '../integrations/grants';

const SEARCH = 'query ($term: String!) { searchIssues(term: $term, first: 25) { nodes { id identifier title } } }';
const RECENT = 'query { issues(first: 25, orderBy: updatedAt) { nodes { id identifier title } } }';
const TICKET = 'query ($id: String!) { issue(id: $id) { id identifier title description url priority } }';

/** By Linear's numbers. */
const PRIORITIES: IssuePriority[] = ['none', 'urgent', 'high', 'medium', 'low'];

const preview = z.object({ id: z.string(), identifier: z.string(), title: z.string() });
const previews = z.object({ nodes: z.array(preview) });
const ticket = preview.extend({
  description: z
    .string()
    .nullish()
    .transform((text) => text ?? ''),
  // Pages open it.
  url: z.string().startsWith('https://').nullable().catch(null),
  priority: z.number().transform((number) => PRIORITIES[number] ?? 'none'),
});
export type LinearTicket = z.output<typeof ticket>;

const envelope = z.object({
  data: z.unknown().optional(),
  errors: z
    .array(z.object({ message: z.string(), extensions: z.object({ type: z.string().optional() }).optional() }))
    .default([]),
});

/** Linear's answer that what was asked for isn't there. */
class NotInLinear extends Failure {}

/** No other ticket would fare better. */
export class LinearUnusable extends Failure {}

function linearKey(ctx: ServerContext, who: Grantee): string {
  const grant = grantsFor(ctx.db, who).find(({ connection }) => connection.provider === 'linear');
  if (!grant) throw conflict('Connect Linear under Integrations first.');
  if (grant.refusal) throw conflict(grant.refusal);
  const { token, isVendorHosted } = credentialsOf(ctx, grant.connection.id);
  // The secret of somebody's own server isn't Linear's to see.
  if (!isVendorHosted && ctx.config.linearApi === LINEAR_API) {
    throw conflict(
      'That Linear connection leads to a server of its own. Connect Linear with an API key under Integrations.',
    );
  }
  return token;
}

/** The Linear that this person reaches in this workspace. Fails with a sentence without a connection. */
export function linearFor(ctx: ServerContext, who: Grantee) {
  const key = linearKey(ctx, who);

  const request = async <T>(query: string, variables: object, schema: z.ZodType<T>): Promise<T> => {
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

  return {
    /** Without a term, those that were changed last. */
    search: async (term: string) =>
      term
        ? (await request(SEARCH, { term }, z.object({ searchIssues: previews }))).searchIssues.nodes
        : (await request(RECENT, {}, z.object({ issues: previews }))).issues.nodes,

    /** By its key or its id; null when Linear doesn't know it. */
    ticket: (id: string): Promise<LinearTicket | null> =>
      request(TICKET, { id }, z.object({ issue: ticket.nullable() })).then(
        ({ issue }) => issue,
        (error) => (error instanceof NotInLinear ? null : Promise.reject(error)),
      ),
  };
}
