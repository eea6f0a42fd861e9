/*
 * Asks Linear's GraphQL API for the issues created or updated since a given time and turns them
 * into items, oldest first. Both polls take their window from `timeSpan`, which reaches back ten
 * minutes before the last look, so one issue can turn up in several polls and has to be recognized
 * by its id. What dates from before the first look is returned as well, but not marked as news.
 * For updates, a hash of the watched members tells a real change from a mere touch.
 */
import { z } from 'zod';
import { conflict } from '../../core/failure';
import { hashCode } from '../../core/secrets';
import { linearApi } from '../../integrations/linear-api';
import { type EventType, type Item, MAX_PAGES, type Poll, payloadOf, type TimePlace, timeSpan } from './event-type';

/**
 * The team is fetched along with the issues only to tell a wrong team key from a team without new
 * issues.
 */
const QUERY = `query ($team: TeamFilter, $filter: IssueFilter, $by: PaginationOrderBy, $after: String) {
  teams(filter: $team, first: 1) { nodes { id } }
  issues(filter: $filter, orderBy: $by, first: 50, after: $after) {
    pageInfo { hasNextPage endCursor }
    nodes { id identifier title description url priorityLabel createdAt updatedAt
            state { name } team { key name } project { name } assignee { name } creator { name } } } }`;

/**
 * May be missing altogether: an issue needs neither a project nor an assignee.
 */
const named = z.object({ name: z.string() }).nullish();
const issue = z.object({
  id: z.string(),
  identifier: z.string(),
  title: z.string(),
  description: z.string().nullish(),
  url: z.string(),
  priorityLabel: z.string().nullish(),
  createdAt: z.string(),
  updatedAt: z.string(),
  state: named,
  team: z.object({ key: z.string(), name: z.string() }),
  project: named,
  assignee: named,
  creator: named,
});
type Issue = z.output<typeof issue>;

const answer = z.object({
  teams: z.object({ nodes: z.array(z.unknown()) }),
  issues: z.object({
    pageInfo: z.object({ hasNextPage: z.boolean(), endCursor: z.string().nullish() }),
    nodes: z.array(issue),
  }),
});

/** Oldest first. */
async function issuesSince(
  { ctx, connectionId, settings }: Poll<TimePlace>,
  by: 'createdAt' | 'updatedAt',
  since: number,
) {
  const request = linearApi(ctx, connectionId);
  // Linear's keys are in capitals, so “eng” is looked up as “ENG”. Without a key `team` stays
  // falsy, and the issues of all teams are asked for.
  const key = settings.team_key?.toUpperCase();
  const team = key && { key: { eq: key } };
  const filter = { [by]: { gte: new Date(since).toISOString() }, ...(team && { team }) };
  const found: Issue[] = [];
  let after: string | null | undefined;
  // Reads at most 20 pages of 50, so 1000 issues. The pages run from the newest back, so beyond
  // that it is the oldest that are left out.
  for (let page = 0; page < MAX_PAGES; page++) {
    const { teams, issues }: z.output<typeof answer> = await request(QUERY, { team, filter, by, after }, answer);
    // Without this, a mistyped key would look like a team in which nothing ever happens.
    if (key && teams.nodes.length === 0) throw conflict(`Linear has no team “${key}” that the connection may read.`);
    found.push(...issues.nodes);
    after = issues.pageInfo.endCursor;
    if (!issues.pageInfo.hasNextPage) break;
  }
  return found.reverse();
}

/** Who changed an issue, Linear doesn't say here. */
const payloadFor = (found: Issue, actor?: string) =>
  payloadOf({
    title: found.title,
    summary: `${found.identifier} ${found.title}`,
    url: found.url,
    key: found.identifier,
    id: found.id,
    project: found.project?.name ?? found.team.name,
    team: found.team,
    status: found.state?.name,
    priority: found.priorityLabel,
    assignee: found.assignee?.name,
    creator: found.creator?.name,
    actor,
    createdAt: found.createdAt,
    updatedAt: found.updatedAt,
    description: found.description,
  });

async function pollCreated(request: Poll<TimePlace>) {
  const { since, place } = timeSpan(request.place);
  const items = (await issuesSince(request, 'createdAt', since)).map(
    (found): Item => ({
      id: found.id,
      isNews: Date.parse(found.createdAt) >= place.firstLookAt,
      payload: payloadFor(found, found.creator?.name),
    }),
  );
  return { place, items };
}

/** A comment moves `updatedAt` too: without the state, a run's own would start the next run. */
async function pollUpdated(request: Poll<TimePlace>) {
  const { since, place } = timeSpan(request.place);
  const items = (await issuesSince(request, 'updatedAt', since)).map((found): Item => {
    // The hash covers just the members that the event's description names. Adding one or changing
    // their order alters the hash of every issue, so each would differ from what was last seen.
    const { title, description, state, priorityLabel, assignee } = found;
    // An issue created within the window isn't news here, or its creation would pass for an
    // update. With the last look at 12:00 the window starts at 11:50: an issue created at 11:55
    // and edited at 11:58 is only noted with its state, while one from 11:00 with the same edit is
    // news, provided that the first look was no later than the edit.
    return {
      id: found.id,
      isNews: Date.parse(found.createdAt) < since && Date.parse(found.updatedAt) >= place.firstLookAt,
      state: hashCode(JSON.stringify([title, description, state, priorityLabel, assignee])),
      payload: payloadFor(found),
    };
  });
  return { place, items };
}

const SETTINGS = {
  team_key: { title: 'Team key', description: 'Only the issues of this team, such as ENG.', isRequired: false },
};

/**
 * Without an actor, as updates have none; the created event adds the creator in that role.
 */
const SAMPLE = {
  title: 'Payouts fail on Mondays',
  summary: 'ENG-42 Payouts fail on Mondays',
  url: 'https://linear.app/team/issue/ENG-42',
  key: 'ENG-42',
  id: '0b9f6a52-5f0e-4c57-9d0b-3a1c7e2f8d41',
  project: 'Billing',
  team: { key: 'ENG', name: 'Engineering' },
  status: 'Todo',
  priority: 'High',
  assignee: 'Assignee',
  creator: 'Author',
  createdAt: '2027-05-08T09:00:00.000Z',
  updatedAt: '2027-05-08T09:30:00.000Z',
  description: 'The first payout of the week is refused.',
};

export const LINEAR_EVENTS: EventType[] = [
  {
    slug: 'LINEAR_ISSUE_CREATED_TRIGGER',
    name: 'Issue created',
    description: 'An issue was created in Linear.',
    settings: SETTINGS,
    sample: { ...SAMPLE, actor: SAMPLE.creator },
    poll: pollCreated,
  },
  {
    slug: 'LINEAR_ISSUE_UPDATED_TRIGGER',
    name: 'Issue updated',
    description: 'The title, description, status, priority or assignee of an issue was changed.',
    settings: SETTINGS,
    sample: SAMPLE,
    poll: pollUpdated,
  },
];
