/** The lists of the team’s work, for answers, the digest and agents. */
import type { Database } from '../core/database';
import { grouped } from '../core/grouped';
import type { Reach } from './reach';
import { type RecordFilter, recordsIn, type WorkRecord } from './records';
import { type ListName, OPEN_STATES, type RecordKind, STATES, type State, WORDS } from './states';

interface ListKind {
  title: string;
  /** After "Nothing", where it is worth a word that it is empty. */
  none?: string;
  /** What belongs to it. */
  filters: RecordFilter[];
  /** It holds what is so now, whatever the time that is asked about. */
  isOfNow?: true;
}

const THINGS: RecordKind[] = ['issue', 'pull request', 'swarm'];
const SHIPPED: ListKind = { title: 'Shipped', none: 'shipped', filters: [{ kinds: THINGS, states: ['done'] }] };
const REVERTED: ListKind = { title: 'Reverted', filters: [{ kinds: THINGS, states: ['undone'] }] };
const IN_REVIEW: ListKind = { title: 'Came into review', filters: [{ kinds: THINGS, states: ['review'] }] };
const BY_AGENTS: ListKind = {
  title: 'Done in sessions and automations',
  filters: [{ kinds: ['agent run', 'automation'], states: ['done'] }],
};
const UNDONE_IN_SESSIONS: ListKind = {
  title: 'Undone in sessions',
  filters: [{ kinds: ['agent run'], states: ['undone'] }],
};
// Nothing else that failed can be taken up again.
const OPEN: RecordFilter[] = [{ states: OPEN_STATES }, { kinds: ['issue'], states: ['failed'] }];
const WAITING: RecordFilter[] = [{ states: ['waiting', 'review'] }];
const WORK: RecordFilter[] = [{ states: Object.keys(STATES) as State[], orBegan: true }];

const LISTS: Record<ListName, ListKind[]> = {
  // What was taken back comes first, as the digest shows only a few.
  news: [REVERTED, SHIPPED, IN_REVIEW, BY_AGENTS],
  done: [SHIPPED, BY_AGENTS],
  undone: [{ ...REVERTED, none: 'was reverted' }, UNDONE_IN_SESSIONS],
  failed: [{ title: 'Failed', none: 'failed', filters: [{ states: ['failed'] }] }],
  running: [{ title: 'Under way', none: 'is under way', filters: [{ states: ['running'] }], isOfNow: true }],
  open: [{ title: 'Open', none: 'is open', filters: OPEN, isOfNow: true }],
  waiting: [{ title: 'Waiting for people', none: 'waits for people', filters: WAITING, isOfNow: true }],
  work: [{ title: 'Worked on', none: 'was worked on', filters: WORK }],
};

export interface WorkList extends ListKind {
  records: WorkRecord[];
}

type Wish = Pick<RecordFilter, 'span' | 'personIds'> & { kind?: RecordKind };

/** The lists that may hold such a kind, each once and with all that belongs to it. */
export async function listsOf(db: Database, reach: Reach, names: ListName[], wish: Wish): Promise<WorkList[]> {
  const { kind, span, personIds } = wish;
  const wanted = new Map(names.flatMap((name) => LISTS[name]).map((list) => [list.title, list]));
  const lists = [...wanted.values()].map(async (list) => {
    const filters = list.filters.filter(({ kinds }) => !kind || !kinds || kinds.includes(kind));
    const records = filters.map((filter) => {
      const its = kind ? { ...filter, kinds: [kind] } : filter;
      return recordsIn(db, reach, { ...its, span: list.isOfNow ? undefined : span, personIds });
    });
    return filters.length > 0 ? [{ ...list, records: (await Promise.all(records)).flat() }] : [];
  });
  return (await Promise.all(lists)).flat();
}

/** Such as "2 issues done", "1 reverted", "1 in review" and "3 agent runs finished". */
export const countsOf = (lists: WorkList[]): string[] =>
  grouped(
    lists.flatMap(({ records }) => records),
    ({ kind, state }) => (state === 'done' ? kind : state === 'undone' ? 'reverted' : STATES.review),
  ).map(([kind, its]) => {
    const count = its.reduce((sum, { ids }) => sum + ids.length, 0);
    if (kind === 'reverted' || kind === STATES.review) return `${count} ${kind}`;
    return `${count} ${WORDS[kind].label.toLowerCase()}${count === 1 ? '' : 's'} ${WORDS[kind].ended}`;
  });
