import { randomUUID } from 'node:crypto';
import { Reply, startRouter } from './stub-github/router';

export interface Ticket {
  id: string;
  identifier: string;
  title: string;
  description: string | null;
  url: string;
  /** 0 none, 1 urgent, 2 high, 3 medium, 4 low. */
  priority: number;
  createdAt: string;
  updatedAt: string;
  state: { name: string };
}

export type StubLinear = Awaited<ReturnType<typeof startStubLinear>>;

const failure = (status: number, type: string, message: string) =>
  new Reply(status, { data: null, errors: [{ message, extensions: { type } }] });

const SEARCH = 'query ($term: String!) { searchIssues(term: $term, first: 25) { nodes { id identifier title } } }';
const RECENT = 'query { issues(first: 25, orderBy: updatedAt) { nodes { id identifier title } } }';
const TICKET = 'query ($id: String!) { issue(id: $id) { id identifier title description url priority } }';
const SINCE = `query ($team: TeamFilter, $filter: IssueFilter, $by: PaginationOrderBy, $after: String) {
  teams(filter: $team, first: 1) { nodes { id } }
  issues(filter: $filter, orderBy: $by, first: 50, after: $after) {
    pageInfo { hasNextPage endCursor }
    nodes { id identifier title description url priorityLabel createdAt updatedAt
            state { name } team { key name } project { name } assignee { name } creator { name } } } }`;

const PRIORITY_LABELS = ['No priority', 'Urgent', 'High', 'Medium', 'Low'];

interface Since {
  team?: { key: { eq: string } };
  filter: Record<'createdAt' | 'updatedAt', { gte: string }> & { team?: { key: { eq: string } } };
  by: 'createdAt' | 'updatedAt';
  after?: string;
}

/** Newest first, fifty at a time. */
function pageSince(tickets: Ticket[], { filter, by, after }: Since) {
  const teamOf = ({ identifier }: Ticket) => identifier.split('-')[0]!;
  const found = tickets
    .filter((ticket) => ticket[by] >= filter[by].gte && (!filter.team || filter.team.key.eq === teamOf(ticket)))
    .sort((a, b) => a[by].localeCompare(b[by]))
    .reverse();
  const start = found.findIndex(({ id }) => id === after) + 1;
  const page = found.slice(start, start + 50);
  return {
    pageInfo: { hasNextPage: start + 50 < found.length, endCursor: page.at(-1)?.id ?? null },
    nodes: page.map((ticket) => ({
      ...ticket,
      priorityLabel: PRIORITY_LABELS[ticket.priority],
      team: { key: teamOf(ticket), name: 'Team' },
      project: null,
      assignee: null,
      creator: { name: 'Author' },
    })),
  };
}

/** Plays Linear's API on loopback for one key. It knows four queries, word for word, and refuses every other. */
export async function startStubLinear(key: string) {
  const { url, route, requests, stop } = await startRouter();
  const tickets: Ticket[] = [];
  const teams = ['ENG', 'OPS'];
  const limit = { isUsedUp: false };
  const nodes = (found: Ticket[]) => ({
    nodes: found.slice(0, 25).map(({ id, identifier, title }) => ({ id, identifier, title })),
  });

  route('POST /graphql', ({ headers, body: { query, variables } }) => {
    if (headers.authorization !== key) return failure(400, 'authentication error', 'Authentication required');
    if (limit.isUsedUp) return failure(200, 'ratelimited', 'Rate limit exceeded');
    if (query === RECENT) return { data: { issues: nodes([...tickets].reverse()) } };
    if (query === SINCE) {
      const { team }: Since = variables;
      const found = teams.filter((key) => !team || team.key.eq === key);
      return {
        data: { teams: { nodes: found.slice(0, 1).map((id) => ({ id })) }, issues: pageSince(tickets, variables) },
      };
    }
    if (query === SEARCH) {
      const fits = ({ identifier, title }: Ticket) =>
        `${identifier} ${title}`.toLowerCase().includes(variables.term.toLowerCase());
      return { data: { searchIssues: nodes(tickets.filter(fits)) } };
    }
    if (query !== TICKET) return failure(400, 'graphql error', 'Unknown query');
    const issue = tickets.find(({ id, identifier }) => id === variables.id || identifier === variables.id);
    return issue ? { data: { issue } } : failure(200, 'invalid input', 'Entity not found: Issue');
  });

  return {
    /** For `NUVRA_LINEAR_API`. */
    url: `${url}/graphql`,
    requests,
    limit,
    /** The keys of its teams. */
    teams,
    stop,
    addTicket(identifier: string, title: string, more: Partial<Ticket> = {}): Ticket {
      const address = `https://linear.app/team/issue/${identifier}`;
      const now = new Date().toISOString();
      const blank = { description: null, priority: 0, state: { name: 'Todo' }, createdAt: now, updatedAt: now };
      tickets.push({ id: randomUUID(), identifier, title, url: address, ...blank, ...more });
      return tickets.at(-1)!;
    },
  };
}
