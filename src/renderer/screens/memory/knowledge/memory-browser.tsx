/*
 * Lets a person search, filter and edit the memories that a base query selects. The search text,
 * kinds, status and repository are merged into one query, and its serialised form triggers the
 * load. The result goes to Cards, which puts active pinned memories above the rest. A second
 * request tells which pinned ones reach agents just in part, and useCuration supplies the actions
 * and dialogs for the cards and the New memory button.
 */
import { Plus } from 'lucide-react';
import { memo, useMemo, useState } from 'react';
import type { MemoryItem, MemoryKind, MemoryRepo } from '../../../../common/memory';
import { nameSome } from '../../../../common/names';
import { fetchPinnedInPart, listMemories, type MemoryQuery } from '../../../api/memories';
import { Button } from '../../../kit/button';
import { Choice } from '../../../kit/choice';
import { EmptyHint } from '../../../kit/empty-hint';
import { Label } from '../../../kit/label';
import { PageGrid } from '../../../kit/page-grid';
import { SearchInput } from '../../../kit/search-input';
import { Segmented } from '../../../kit/segmented';
import { Skeleton } from '../../../kit/skeleton';
import { useRefreshed } from '../../../lib/use-refreshed';
import { KindChip } from '../../../widgets/memory/kind-chip';
import { ListError } from '../../../widgets/memory/list-error';
import { EDITABLE_KINDS } from '../../../widgets/memory/memory-badges';
import { type CardActions, MemoryCard, Proposals } from '../../../widgets/memory/memory-card';
import { repoLabel } from '../../../widgets/memory/memory-labels';
import type { ScopeChoice } from '../../../widgets/memory/scope-fields';
import { useCuration } from '../../../widgets/memory/use-curation';
import { RefreshButton } from './refresh-button';

/**
 * Waiting this long while someone types spares a request for each letter.
 */
const TYPING_PAUSE_MS = 250;
/**
 * "All" is not a status of its own: the query spells it out as three. Proposed memories have no
 * filter of their own and show up under "All". The const assertion lets the state's type be read
 * off this list.
 */
const STATUS_FILTERS = [
  { value: 'active', label: 'Active' },
  { value: 'all', label: 'All' },
  { value: 'archived', label: 'Archived' },
] as const;

interface Props {
  orgId: string;
  /**
   * The fixed part of the query. The filters are spread over it, so a status, kind, repo or q set
   * here would be overwritten.
   */
  baseQuery: MemoryQuery;
  /** Where new memories may live. */
  scopes: ScopeChoice[];
  /** To filter by. */
  repos?: MemoryRepo[];
  emptyTitle: string;
  refreshKey: number;
  /**
   * Goes to useCuration; the parent mounts a new browser when it changes.
   */
  initialOpenId?: string;
}

/** Memories to search, filter and curate. */
export function MemoryBrowser(props: Props) {
  const { orgId, scopes, initialOpenId, repos = [] } = props;
  const [search, setSearch] = useState('');
  const [kinds, setKinds] = useState<MemoryKind[]>([]);
  const [status, setStatus] = useState<(typeof STATUS_FILTERS)[number]['value']>('active');
  // An empty string stands for "All repositories". The choice itself is kept, so if its repository
  // comes back into the list, the filter applies again.
  const [chosenRepo, setRepo] = useState('');
  // A repository whose last memory went is no longer offered, so it must not go on filtering.
  const repo = repos.some(({ repoKey }) => repoKey === chosenRepo) ? chosenRepo : '';

  const query: MemoryQuery = {
    ...props.baseQuery,
    status: status === 'all' ? ['active', 'proposed', 'archived'] : [status],
    kind: kinds,
    repo,
    q: search.trim(),
  };
  // The query is a new object at each render, so it is compared by its text: equal filters give an
  // equal string and no new load. The refreshKey is part of it, so a change elsewhere loads the
  // same query again.
  const trigger = JSON.stringify([query, search, props.refreshKey]);
  // Clearing the search loads without a pause. While there is search text, a click on a filter
  // waits too, since the delay depends on the text alone.
  const list = useRefreshed(orgId, () => listMemories(orgId, query), trigger, {
    delayMs: search ? TYPING_PAUSE_MS : 0,
  });
  // Triggered by the loaded list itself, so the answer is asked for again after each new list.
  const inPart = useRefreshed(orgId, fetchPinnedInPart, list.data).data;
  const curation = useCuration({
    orgId,
    reload: list.reload,
    scopes,
    initialOpenId,
    // A member's memory waits for an admin, and the active ones don't show it.
    onSaved: (memory) => memory.status === 'proposed' && setStatus('all'),
  });
  // Builds a new array both ways, as React would not notice a change made inside the old one.
  const toggle = (kind: MemoryKind) =>
    setKinds(kinds.includes(kind) ? kinds.filter((each) => each !== kind) : [...kinds, kind]);

  return (
    <div>
      <div className="flex flex-wrap items-center gap-2">
        <SearchInput
          label="Search memories"
          placeholder="Search titles and previews…"
          value={search}
          onChange={setSearch}
          className="min-w-52"
        />
        <Segmented label="Status" value={status} options={STATUS_FILTERS} onChange={setStatus} />
        {repos.length > 0 && (
          <Choice
            aria-label="Repository filter"
            value={repo}
            options={[
              ['', 'All repositories'],
              ...repos.map((each) => [each.repoKey, `${repoLabel(each)} (${each.count})`] as const),
            ]}
            onChange={setRepo}
            className="bg-surface"
            boxClassName="w-44"
          />
        )}
        <RefreshButton list={list} />
        <Button variant="primary" icon={Plus} onClick={curation.writeNew}>
          New memory
        </Button>
      </div>
      <div className="mt-2 mb-4 flex flex-wrap gap-1.5">
        {EDITABLE_KINDS.map((kind) => (
          <KindChip key={kind} kind={kind} chosen={kinds.includes(kind)} onClick={() => toggle(kind)} />
        ))}
        {kinds.length > 0 && (
          <Button size="sm" variant="ghost" onClick={() => setKinds([])}>
            Clear
          </Button>
        )}
      </div>
      <ListError list={list} actionError={curation.actions.error} />
      {list.loading && (
        <div className="grid grid-cols-2 gap-3">
          {[0, 1, 2, 3].map((n) => (
            <Skeleton key={n} className="h-36 rounded-lg" />
          ))}
        </div>
      )}
      {list.data?.length === 0 && <EmptyHint title={props.emptyTitle} />}
      {list.data && (
        <Cards
          memories={list.data}
          inPart={inPart ?? NONE}
          actions={curation.cardActions}
          pending={curation.actions.pending}
          decided={curation.actions.decided}
        />
      )}
      {curation.dialogs}
    </div>
  );
}

/**
 * One shared array, because a literal [] in the JSX would be new at each render and make memo draw
 * all cards again.
 */
const NONE: string[] = [];

/**
 * memo compares these by identity, so pass arrays and actions that stay the same until their
 * content changes.
 */
interface CardsProps {
  memories: MemoryItem[];
  inPart: string[];
  actions: CardActions;
  pending: readonly string[];
  decided: readonly string[];
}

/**
 * Both conditions count: a pinned memory that is archived or still proposed is listed with the
 * rest, as the "always in context" label would be untrue for it.
 */
const isInContext = ({ pinned, status }: MemoryItem) => pinned && status === 'active';

/**
 * Memoised because the browser renders at each letter typed, long before the list changes.
 */
const Cards = memo(function Cards({ memories, inPart, actions, pending, decided }: CardsProps) {
  // The two filters are exact opposites, so each memory lands in one group and keeps its place in
  // the order. Of five memories with two active pins, two go above and three below.
  const { pinned, rest } = useMemo(
    () => ({ pinned: memories.filter(isInContext), rest: memories.filter((memory) => !isInContext(memory)) }),
    [memories],
  );
  // Matching against the pins on screen drops ids that the current filters hide, so the warning
  // names visible cards.
  const cut = pinned.filter(({ id }) => inPart.includes(id));
  // The order of the spreads matters. An archived memory gets no action but opening, and a shared
  // one has onPromote unset after the actions were spread, which would otherwise put it back.
  const grid = (items: MemoryItem[]) => (
    <PageGrid items={items} minWidth={340} maxColumns={2} itemHeight={152}>
      {(memory) => (
        <MemoryCard
          key={memory.id}
          memory={memory}
          busy={pending.includes(memory.id)}
          {...(memory.status === 'archived' ? { onOpen: actions.onOpen } : actions)}
          {...(memory.scope === 'shared' && { onPromote: undefined })}
        />
      )}
    </PageGrid>
  );
  // Proposals wraps both grids and gets the full list. The "Everything else" label needs both
  // groups; without pins, the rest stands alone with no heading.
  return (
    <Proposals memories={memories} decided={decided}>
      {pinned.length > 0 && (
        <>
          <Label className="mb-2">Pinned · always in context</Label>
          {cut.length > 0 && (
            <p className="mb-2 text-sm wrap-anywhere text-warning-text">
              Too long for a prompt, so agents get a part or the title and look up the rest:{' '}
              {nameSome(
                cut.map(({ title }) => `“${title}”`),
                3,
              )}
            </p>
          )}
          {grid(pinned)}
          {rest.length > 0 && <Label className="mt-3 mb-2">Everything else</Label>}
        </>
      )}
      {grid(rest)}
    </Proposals>
  );
});
