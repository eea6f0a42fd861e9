/*
 * Polls the issues of a Sentry organization and returns those first seen within the time window,
 * oldest first. The pages come newest first; reading ends at the first issue older than the
 * window, after the last page or at `MAX_PAGES`. A project is not part of the query: issues of
 * others are skipped here, and its existence is checked only if the first page has none of its
 * issues. Each request needs a token with `SENTRY_SCHEME` before it, which is cut off before
 * sending.
 */
import { z } from 'zod';
import { conflict, Failure } from '../../core/failure';
import { credentialsOf } from '../../integrations/credentials';
import { type EventType, type Item, MAX_PAGES, type Poll, payloadOf, type TimePlace, timeSpan } from './event-type';

/** Only a token that was pasted with this before it is ever sent to Sentry. */
export const SENTRY_SCHEME = 'Sentry-Bearer ';

export const noSentryToken = () =>
  conflict(
    "For Sentry's events, add https://mcp.sentry.dev/mcp as a custom connector with the API key “Sentry-Bearer” followed by a blank and a Sentry auth token.",
  );

/**
 * Sentry sends `count` as text, so “3” is turned into 3.
 */
const issues = z.array(
  z.object({
    id: z.string(),
    shortId: z.string(),
    title: z.string(),
    culprit: z.string().nullish(),
    permalink: z.string(),
    level: z.string(),
    status: z.string(),
    priority: z.string().nullish(),
    firstSeen: z.string().nullish(),
    count: z.coerce.number(),
    userCount: z.number(),
    project: z.object({ slug: z.string() }),
    assignedTo: z.object({ name: z.string() }).nullish(),
  }),
);

/** The header always names a next page; only `results` says whether anything is on it. */
function nextCursor(link: string | null): string | undefined {
  // Splits only at commas that are followed by “<”, so a comma within an entry does no harm. An
  // entry with `rel="next"; results="true"; cursor="0:100:0"` gives “0:100:0”; with
  // `results="false"` the result is undefined, which ends the paging.
  const next = link?.split(/,\s*(?=<)/).find((part) => part.includes('rel="next"') && part.includes('results="true"'));
  return next && /; cursor="([^"]+)"/.exec(next)?.[1];
}

/** Null without an answer. */
function ask({ ctx, connectionId }: Poll<TimePlace>, path: string): Promise<Response | null> {
  const { token } = credentialsOf(ctx, connectionId);
  if (!token.startsWith(SENTRY_SCHEME)) throw noSentryToken();
  // Redirects are not followed, so that `requireProject` gets to see their status. A failed
  // connection and the timeout of 30 seconds both end as null.
  return fetch(`${ctx.config.sentryApi}/api/0/${path}`, {
    headers: { Authorization: `Bearer ${token.slice(SENTRY_SCHEME.length).trim()}` },
    redirect: 'manual',
    signal: AbortSignal.timeout(30_000),
  }).catch(() => null);
}

/** The list of issues would stay empty without a word. A token that reads no projects, and an outage, say nothing. */
async function requireProject(request: Poll<TimePlace>, project: string): Promise<void> {
  const { organization } = request.settings;
  // No answer counts as status 0, which passes the test below just as 200, 401 or 500 do.
  const { status = 0 } = (await ask(request, `projects/${organization}/${project}/`)) ?? {};
  // One that was renamed leads to its new name.
  if (status === 404 || (status >= 300 && status < 400)) {
    throw conflict(`Sentry has no project “${project}” in “${organization}” for this token.`);
  }
}

async function askForPage(request: Poll<TimePlace>, cursor?: string) {
  const { organization } = request.settings;
  // The empty query lifts the default, which leaves out what is resolved.
  const query = new URLSearchParams({ project: '-1', query: '', sort: 'new', limit: '100', ...(cursor && { cursor }) });
  const response = await ask(request, `organizations/${organization}/issues/?${query}`);
  // Read before the status is looked at, and without failing: an error page that isn't JSON
  // becomes null, and the checks below still choose the fitting sentence.
  const body = await response?.json().catch(() => null);
  if (response?.status === 401 || response?.status === 403) {
    throw conflict('Sentry refuses the connection’s token. Give it one that may read issues under Integrations.');
  }
  if (response?.status === 404) throw conflict(`Sentry has no organization “${organization}” for this token.`);
  // Covers a missing answer, redirects and every other status outside the 200s.
  if (!response?.ok) throw new Failure(502, 'Sentry can’t be reached right now.');
  const parsed = issues.safeParse(body);
  if (!parsed.success) throw new Failure(502, 'Sentry’s answer can’t be read.');
  return { found: parsed.data, next: nextCursor(response.headers.get('link')) };
}

async function pollIssues(request: Poll<TimePlace>) {
  // The place is fixed before the first request, so an issue that arrives while pages are being
  // read falls into the next window.
  const { since, place } = timeSpan(request.place);
  // Sentry's own are in small letters.
  const project = request.settings.project?.toLowerCase();
  const items: Item[] = [];
  let cursor: string | undefined;
  for (let page = 0; page < MAX_PAGES; page++) {
    const { found, next } = await askForPage(request, cursor);
    // One issue of the project proves that it exists and saves the extra request. None may just
    // mean a quiet project, so only then is Sentry asked.
    if (page === 0 && project && !found.some((issue) => issue.project.slug === project)) {
      await requireProject(request, project);
    }
    for (const issue of found) {
      // A missing date becomes NaN, for which every comparison is false: such an issue neither
      // ends the reading nor counts as news.
      const firstSeen = Date.parse(issue.firstSeen ?? '');
      // All that follow are older still. This stands before the project test, so that an old issue
      // of another project ends the reading too.
      if (firstSeen < since) return { place, items };
      if (project && issue.project.slug !== project) continue;
      // Putting each one in front turns newest first into oldest first. A first look at 12:00 also
      // returns an issue from 11:55, because the window starts at 11:50, but it isn't news.
      items.unshift({
        id: issue.id,
        isNews: firstSeen >= place.firstLookAt,
        payload: payloadOf({
          title: issue.title,
          summary: `${issue.shortId} ${issue.title}`,
          url: issue.permalink,
          key: issue.shortId,
          id: issue.id,
          project: issue.project.slug,
          status: issue.status,
          priority: issue.priority,
          assignee: issue.assignedTo?.name,
          level: issue.level,
          count: issue.count,
          userCount: issue.userCount,
          firstSeen: issue.firstSeen,
          description: issue.culprit,
        }),
      });
    }
    cursor = next;
    if (!cursor) break;
  }
  return { place, items };
}

export const SENTRY_EVENTS: EventType[] = [
  {
    slug: 'SENTRY_NEW_ISSUE',
    name: 'New issue',
    description: 'Sentry has seen an error for the first time.',
    settings: {
      organization: { title: 'Organization', description: 'Its slug, as in Sentry’s addresses.', isRequired: true },
      project: { title: 'Project', description: 'Only the issues of the project with this slug.', isRequired: false },
    },
    sample: {
      title: 'TypeError: amount is undefined',
      summary: 'API-42 TypeError: amount is undefined',
      url: 'https://team.sentry.io/issues/42/',
      key: 'API-42',
      id: '42',
      project: 'api',
      status: 'unresolved',
      priority: 'high',
      assignee: 'Assignee',
      level: 'error',
      count: 3,
      userCount: 1,
      firstSeen: '2027-05-08T09:00:00Z',
      description: 'payouts/send',
    },
    poll: pollIssues,
  },
];
