/*
 * Polls one GitHub repository for new pull requests, issues or commits and turns them into items,
 * oldest first. Requests go through `ask`, which also keeps the connection's health up to date,
 * and answers then go through `read`, which turns a bad status or body into an error. The place
 * that a poll returns must be handed to the next one: it holds the highest number or the head
 * commit, with the ETag of the first answer. A poll without a place only sets that mark and
 * returns no items.
 */
import { z } from 'zod';
import { GITHUB_API } from '../../core/config';
import { conflict, Failure } from '../../core/failure';
import { GithubAway, type GithubResponse, sendToGithub } from '../../github/client';
import { isDenied, isRateLimited } from '../../github/refusals';
import { connectionById, setHealth } from '../../integrations/connection';
import { credentialsOf } from '../../integrations/credentials';
import { type EventType, type Item, MAX_PAGES, type Poll, payloadOf } from './event-type';

const PAGE = 50;

const SETTINGS = {
  owner: { title: 'Owner', description: 'The account or organization on GitHub.', isRequired: true },
  repo: { title: 'Repository', description: 'Its name, without the owner.', isRequired: true },
};

const projectOf = ({ settings }: Poll<unknown>) => `${settings.owner}/${settings.repo}`;

const REFUSED = 'GitHub no longer accepts the connection’s token. Give it a new one under Integrations.';

/**
 * Returns the answer whatever its status, so that callers can deal with 304, 404 and 409
 * themselves before they pass it to `read`.
 */
async function ask(request: Poll<unknown>, path: string, etag?: string): Promise<GithubResponse> {
  const { ctx, connectionId } = request;
  const { githubApi } = ctx.config;
  const { token, isVendorHosted } = credentialsOf(ctx, connectionId);
  // The secret of somebody's own server isn't GitHub's to see.
  if (!isVendorHosted && githubApi === GITHUB_API) {
    throw conflict(
      'That GitHub connection leads to a server of its own. Connect GitHub with a token under Integrations.',
    );
  }
  const connection = connectionById(ctx.db, connectionId)!;
  const response = await sendToGithub(`${githubApi}/repos/${projectOf(request)}/${path}`, { token, etag });
  // Only a refused token is the connection's fault. Agents get no tools of it until GitHub accepts it again, but what
  // their own calls have noted stays.
  if (response.status === 401 && connection.health !== 'error') setHealth(ctx, connection, REFUSED);
  // A 304 counts as accepted too. Comparing with the exact sentence makes sure that only a refusal
  // noted here is cleared.
  if (response.status < 400 && connection.last_error === REFUSED) setHealth(ctx, connection, null);
  return response;
}

function read<T>(request: Poll<unknown>, response: GithubResponse, schema: z.ZodType<T>): T {
  if (response.status === 401) throw conflict(REFUSED);
  // Has to come before the test for denial, because GitHub can answer 403 in both cases and a
  // used-up limit says nothing about the repository.
  if (isRateLimited(response)) throw new GithubAway('GitHub’s rate limit is used up.');
  if (isDenied(response)) throw conflict(`GitHub has no ${projectOf(request)} that the connection may read.`);
  // A 304 would end here as well, so a caller that sends an ETag must handle it first.
  if (response.status !== 200) throw new GithubAway();
  const parsed = schema.safeParse(response.body);
  if (!parsed.success) throw new Failure(502, 'GitHub’s answer can’t be read.');
  return parsed.data;
}

const etagOf = ({ headers }: GithubResponse) => headers.get('etag') ?? undefined;

const account = z.object({ login: z.string().optional() }).nullish();
const branch = z.object({ ref: z.string() }).optional();
/**
 * Serves both lists: `draft`, `head` and `base` come with pull requests, `pull_request` only with
 * issues. Labels of an unexpected form become an empty list instead of failing the whole page.
 */
const entries = z.array(
  z.object({
    number: z.number(),
    title: z.string(),
    body: z.string().nullish(),
    html_url: z.string(),
    state: z.string(),
    created_at: z.string().optional(),
    draft: z.boolean().optional(),
    user: account,
    assignee: account,
    labels: z.array(z.union([z.string(), z.object({ name: z.string() })])).catch([]),
    head: branch,
    base: branch,
    pull_request: z.unknown().optional(),
  }),
);

/** The ETag is stored: looks at many long lists don't fit into the cache of GitHub's answers. */
interface NumberPlace {
  /**
   * The highest number seen so far, 0 if there was none.
   */
  number: number;
  etag?: string;
}

/** Pull requests and issues, whatever has become of them since. */
const pollByNumber = (list: 'pulls' | 'issues') => async (request: Poll<NumberPlace>) => {
  const { place } = request;
  // Newest first, so that paging can stop at the first known number. All states are asked for, or
  // an entry that was opened and closed between two polls would be missed.
  const path = (page: number) => `${list}?state=all&sort=created&direction=desc&per_page=${PAGE}&page=${page}`;
  // Only the first page is asked with the ETag. New entries show up there, so a 304 means that
  // nothing has been added.
  const first = await ask(request, path(1), place?.etag);
  if (place && first.status === 304) return { place, items: [] };
  let page = read(request, first, entries);
  const found = [...page];
  // With place 100 and a first page of 180 to 131, the last number is still above 100, so the next
  // page is read; it ends at 81 and the loop stops. A page that isn't full is the last one.
  // Without a place the first page is enough, as only its highest number is needed.
  for (let next = 2; place && next <= MAX_PAGES && page.length === PAGE && page.at(-1)!.number > place.number; next++) {
    page = read(request, await ask(request, path(next)), entries);
    found.push(...page);
  }
  // GitHub lists pull requests among the issues too and marks them with `pull_request`; without
  // that test each would also be reported as an issue.
  const items = found
    .filter(({ number, pull_request }) => place && number > place.number && !pull_request)
    .sort((a, b) => a.number - b.number)
    .map(
      (entry): Item => ({
        id: String(entry.number),
        isNews: true,
        payload: payloadOf({
          title: entry.title,
          summary: `#${entry.number} ${entry.title}`,
          url: entry.html_url,
          key: `#${entry.number}`,
          number: entry.number,
          project: projectOf(request),
          status: entry.state,
          actor: entry.user?.login,
          assignee: entry.assignee?.login,
          labels: entry.labels.map((label) => (typeof label === 'string' ? label : label.name)),
          draft: entry.draft,
          head: entry.head?.ref,
          base: entry.base?.ref,
          createdAt: entry.created_at,
          description: entry.body,
        }),
      }),
    );
  // Counts the pull requests that were filtered out above, so they aren't paged through again.
  // Starting from the old number keeps the mark from ever going back, even if the list is empty.
  const number = Math.max(place?.number ?? 0, ...found.map((entry) => entry.number));
  return { place: { number, etag: etagOf(first) }, items };
};

/**
 * The hash becomes part of later request paths, so anything but hexadecimal digits is refused.
 */
const commits = z.array(
  z.object({
    sha: z.string().regex(/^[0-9a-f]+$/),
    html_url: z.string(),
    author: account,
    commit: z.object({
      message: z.string(),
      author: z.object({ name: z.string().optional(), date: z.string().optional() }).nullish(),
    }),
  }),
);

interface HeadPlace {
  /** Null while the repository is empty. */
  head: string | null;
  etag?: string;
}

/** A push brings older commits too, so they can't be found by date. */
async function commitsBetween(request: Poll<HeadPlace>, last: string | null, head: string) {
  // The repository was empty at the last poll, so there is nothing to compare with. GitHub lists
  // the newest commits first, hence the reversal; no more than one page of 50 is read.
  if (!last) return read(request, await ask(request, `commits?sha=${head}&per_page=${PAGE}`), commits).reverse();
  // Asks for the commits that `head` has and `last` lacks. These come oldest first already.
  const compared = await ask(request, `compare/${last}...${head}`);
  // The history was rewritten.
  return compared.status === 404 ? [] : read(request, compared, z.object({ commits })).commits;
}

async function pollCommits(request: Poll<HeadPlace>) {
  const { place } = request;
  // One commit is enough to learn the head; the commits in between are fetched only if it has
  // moved.
  const newest = await ask(request, 'commits?per_page=1', place?.etag);
  if (place && newest.status === 304) return { place, items: [] };
  // GitHub answers 409 for a repository without commits. That has to be caught before `read`,
  // which would report it as an outage.
  const head = newest.status === 409 ? null : (read(request, newest, commits)[0]?.sha ?? null);
  // A missing place and a place with a null head differ: the first means that nothing was looked
  // at yet, so no items; the second that the repository was empty, so its first commits are news.
  const found = place && head && head !== place.head ? await commitsBetween(request, place.head, head) : [];
  const items = found.map(({ sha, html_url, author, commit }): Item => {
    const title = commit.message.split('\n', 1)[0]!;
    const key = sha.slice(0, 7);
    return {
      id: sha,
      isNews: true,
      payload: payloadOf({
        title,
        summary: `${key} ${title}`,
        url: html_url,
        key,
        sha,
        project: projectOf(request),
        actor: author?.login ?? commit.author?.name,
        createdAt: commit.author?.date,
        description: commit.message,
      }),
    };
  });
  return { place: { head, etag: etagOf(newest) }, items };
}

/**
 * What pull requests and issues have in common; each type adds its own address and members.
 * Commits have no number, status or labels, so their sample picks single members instead.
 */
const SAMPLE = {
  title: 'Retry failed payouts',
  summary: '#42 Retry failed payouts',
  key: '#42',
  number: 42,
  project: 'team/project',
  status: 'open',
  actor: 'author',
  assignee: 'assignee',
  labels: ['bug'],
  createdAt: '2027-05-08T09:00:00Z',
  description: 'A payout that fails is never tried again.',
};
const WEB = 'https://github.com/team/project';
const SHA = '6dcb09b5b57875f334f61aebed695e2e4193db5e';

export const GITHUB_EVENTS: EventType[] = [
  {
    slug: 'GITHUB_PULL_REQUEST_EVENT',
    name: 'Pull request opened',
    description: 'A pull request was opened in the repository.',
    settings: SETTINGS,
    sample: { ...SAMPLE, url: `${WEB}/pull/42`, draft: false, head: 'retry-payouts', base: 'main' },
    poll: pollByNumber('pulls'),
  },
  {
    slug: 'GITHUB_ISSUE_ADDED_EVENT',
    name: 'Issue opened',
    description: 'An issue was opened in the repository.',
    settings: SETTINGS,
    sample: { ...SAMPLE, url: `${WEB}/issues/42` },
    poll: pollByNumber('issues'),
  },
  {
    slug: 'GITHUB_COMMIT_EVENT',
    name: 'New commit',
    description: 'A commit has reached the repository’s default branch.',
    settings: SETTINGS,
    sample: {
      title: SAMPLE.title,
      summary: `6dcb09b ${SAMPLE.title}`,
      url: `${WEB}/commit/${SHA}`,
      key: '6dcb09b',
      sha: SHA,
      project: SAMPLE.project,
      actor: SAMPLE.actor,
      createdAt: SAMPLE.createdAt,
      description: `${SAMPLE.title}\n\n${SAMPLE.description}`,
    },
    poll: pollCommits,
  },
];
