/** The lists of the team’s work, for answers, the digest and agents. */
import type { Database } from '../core/database';
import { grouped } from '../core/grouped';
import type { Reach } from './reach';
import { type RecordFilter, recordsIn, type WorkRecord } from './records';
import { OPEN_STATES, type RecordKind, STATES, type State } from './states';

interface Words {
  one: string;
  /** What a finished one is called. */
  done: string;
  /** What a summary counts. */
  counts: [one: string, many: string];
  screen: string;
}

const KINDS: Record<RecordKind, Words> = {
  issue: { one: 'Issue', done: 'Issue done', counts: ['issue done', 'issues done'], screen: '/issues' },
  'pull request': {
    one: 'Pull request',
    done: 'Merged',
    counts: ['pull request merged', 'pull requests merged'],
    screen: '/issues',
  },
  swarm: { one: 'Swarm', done: 'Swarm done', counts: ['swarm finished', 'swarms finished'], screen: '/swarms' },
  'agent run': {
    one: 'Agent run',
    done: 'Agent run',
    counts: ['agent run finished', 'agent runs finished'],
    screen: '/dashboard',
  },
  automation: {
    one: 'Automation',
    done: 'Automation',
    counts: ['automation run completed', 'automation runs completed'],
    screen: '/automations',
  },
};
const THINGS: RecordKind[] = ['issue', 'pull request', 'swarm'];
const RUNS: RecordKind[] = ['agent run', 'automation'];
const ALL_STATES = Object.keys(STATES) as State[];

interface ListKind {
  title: string;
  /** After "Nothing", where it is worth a word that it is empty. */
  none?: string;
  /** What belongs to it. */
  filters: RecordFilter[];
  /** It holds what is so now, whatever the time that is asked about. */
  isOfNow?: true;
}

const SHIPPED: ListKind = { title: 'Shipped', none: 'shipped', filters: [{ kinds: THINGS, states: ['done'] }] };
const BY_AGENTS: ListKind = {
  title: 'Done by agents',
  filters: [{ kinds: RUNS, states: ['done'], isDeed: true, isOnce: true }],
};

/** What somebody may ask for, each with its lists. */
const LISTS = {
  news: [SHIPPED, { title: 'Came into review', filters: [{ kinds: THINGS, states: ['review'] }] }, BY_AGENTS],
  done: [SHIPPED, BY_AGENTS],
  failed: [{ title: 'Failed', none: 'failed', filters: [{ states: ['failed'], isOnce: true }] }],
  open: [
    {
      title: 'Open',
      none: 'is open',
      // Nothing else that failed can be taken up again.
      filters: [{ states: OPEN_STATES }, { kinds: ['issue'], states: ['failed'] }],
      isOfNow: true,
    },
  ],
  waiting: [
    {
      title: 'Waiting for people',
      none: 'waits for people',
      filters: [{ states: ['waiting', 'review'] }],
      isOfNow: true,
    },
  ],
  /** What people have filed or started. */
  work: [{ title: 'Work', none: 'was worked on', filters: [{ states: ALL_STATES, orBegan: true, isOnce: true }] }],
} satisfies Record<string, ListKind[]>;
export type ListName = keyof typeof LISTS;

export interface WorkList extends ListKind {
  records: WorkRecord[];
}

type Wish = Pick<RecordFilter, 'span' | 'personIds'> & { kind?: RecordKind };

/** Those that may hold such a kind, each once and with all that belongs to it. */
export async function listsOf(
  db: Database,
  reach: Reach,
  names: ListName[],
  { kind, span, personIds }: Wish,
): Promise<WorkList[]> {
  const wanted = new Set<ListKind>(names.flatMap((name) => LISTS[name]));
  const lists = [...wanted].map(async (list) => {
    const filters = list.filters.filter(({ kinds }) => !kind || !kinds || kinds.includes(kind));
    const records = filters.map((filter) => {
      const its = kind ? { ...filter, kinds: [kind] } : filter;
      return recordsIn(db, reach, { ...its, span: list.isOfNow ? undefined : span, personIds });
    });
    return filters.length > 0 ? [{ ...list, records: (await Promise.all(records)).flat() }] : [];
  });
  return (await Promise.all(lists)).flat();
}

/** Such as "2 issues done", "1 in review" and "3 agent runs finished". */
export const countsOf = (lists: WorkList[]): string[] =>
  grouped(
    lists.flatMap(({ records }) => records),
    ({ kind, state }) => (state === 'done' ? kind : undefined),
  ).map(([kind, its]) => {
    const count = its.reduce((sum, each) => sum + each.count, 0);
    return `${count} ${kind ? KINDS[kind].counts[count === 1 ? 0 : 1] : STATES.review}`;
  });

/** Such as "Issue done", "3 runs", or "Issue failed, done now". */
export function labelOf({ kind, state, now, count }: WorkRecord): string {
  const { one, done } = KINDS[kind];
  const label = count > 1 ? `${count} runs` : state === 'done' ? done : one;
  if (state === 'done') return label;
  return now === state ? `${label}, ${STATES[state]}` : `${label} ${STATES[state]}, ${STATES[now]} now`;
}
