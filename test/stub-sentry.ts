/*
 * Serves a small part of Sentry's API from memory, so that a client can be tested against it. Both
 * routes check the token before anything else, then answer from the issues that `addIssue` has put
 * into the shared list. A test therefore adds its issues before the client asks, and can look at
 * `requests` afterwards.
 */
import { notFound, Reply, startRouter } from './stub-github/router';

export type StubSentry = Awaited<ReturnType<typeof startStubSentry>>;

/** Plays the projects "api" and "web" of Sentry's organization "team" with their issues on loopback, for one token. */
export async function startStubSentry(token: string) {
  const { url, route, requests, stop } = await startRouter();
  const issues: { status: string }[] = [];

  route('GET /api/0/organizations/:organization/issues/', ({ params, query, path, token: given }) => {
    if (given !== token) return new Reply(401, { detail: 'Invalid token' });
    if (params.organization !== 'team') throw notFound();
    // Only an explicitly empty query lists issues of any status.
    const found = issues.filter(({ status }) => query.query === '' || status === 'unresolved');
    // The offset is the cursor's middle part: "0:25:0" starts at 25.
    const start = Number(query.cursor?.split(':')[1] ?? 0);
    const end = start + Number(query.limit);
    const link = (rel: string, results: boolean, at: number) =>
      `<${url}${path}?cursor=0:${at}:0>; rel="${rel}"; results="${results}"; cursor="0:${at}:0"`;
    // Both links are present on any page, and `results` tells whether there is something to fetch
    // behind them.
    const Link = `${link('previous', start > 0, 0)}, ${link('next', end < found.length, end)}`;
    return new Reply(200, found.slice(start, end), { Link });
  });

  route('GET /api/0/projects/:organization/:project/', ({ params, token: given }) => {
    if (given !== token) return new Reply(401, { detail: 'Invalid token' });
    if (params.organization !== 'team' || !['api', 'web'].includes(params.project!)) throw notFound();
    return { slug: params.project };
  });

  return {
    /** For `NUVRA_SENTRY_API`. */
    url,
    requests,
    stop,
    addIssue(title: string, project = 'api', status = 'unresolved'): void {
      const id = String(issues.length + 1);
      const issue = {
        id,
        shortId: `${project.toUpperCase()}-${id}`,
        title,
        permalink: `https://team.sentry.io/issues/${id}/`,
        level: 'error',
        status,
        firstSeen: new Date().toISOString(),
        count: '1',
        userCount: 1,
        project: { id: '1', name: project, slug: project },
        assignedTo: null,
      };
      // The newest issue comes first, while IDs count up across both projects: API-1, then WEB-2.
      issues.unshift(issue);
    },
  };
}
