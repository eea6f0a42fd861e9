import { z } from 'zod';
import type { IssuePriority } from '../../common/issues';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { type Grantee, grantsFor } from '../integrations/grants';
import { linearApi, NotInLinear } from '../integrations/linear-api';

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

/** The Linear that this person reaches in this workspace. Fails with a sentence without a connection. */
export function linearFor(ctx: ServerContext, who: Grantee) {
  const grant = grantsFor(ctx.db, who).find(({ connection }) => connection.provider === 'linear');
  if (!grant) throw conflict('Connect Linear under Integrations first.');
  if (grant.refusal) throw conflict(grant.refusal);
  const request = linearApi(ctx, grant.connection.id);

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
