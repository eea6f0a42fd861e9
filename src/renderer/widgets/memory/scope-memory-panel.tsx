/*
 * Lists the memories of one place, proposals above active ones, and lets people who may write add
 * and curate them. The outer component settles the filter and starts the inner one afresh when
 * workspace or filter change. The inner one loads the list and gives its `reload` to
 * `useCuration`, whose card actions and dialogs thereby refresh the same list.
 */
import { Plus } from 'lucide-react';
import { useMemo } from 'react';
import type { MemoryItem, MemoryStatus } from '../../../common/memory';
import { listMemories, type MemoryQuery } from '../../api/memories';
import { Button } from '../../kit/button';
import { EmptyHint } from '../../kit/empty-hint';
import { Label } from '../../kit/label';
import { PageRows } from '../../kit/page-rows';
import { Skeleton } from '../../kit/skeleton';
import { useRefreshed } from '../../lib/use-refreshed';
import { ListError } from './list-error';
import { MemoryCard, Proposals } from './memory-card';
import type { ScopeChoice } from './scope-fields';
import { useCuration } from './use-curation';

const CARD_HEIGHT = 128;

interface Props {
  orgId: string;
  /**
   * A `status` in it has no effect, because the panel sets its own.
   */
  query: MemoryQuery;
  /** Where new memories go. Without it none can be added. */
  writeScope?: Pick<ScopeChoice, 'scope' | 'scopeId'>;
  /**
   * Serves twice: as the text of the button and as the name of the one scope that the editor
   * offers.
   */
  writeLabel?: string;
  /** Whether the person may add, edit, pin, archive, accept and reject here. */
  canWrite: boolean;
  /**
   * Independent of `canWrite`: the cards get the promote action even where the person may not
   * write.
   */
  promotable?: boolean;
  defaultRepoUrl?: string;
  emptyTitle: string;
  /** Each change loads the list again. */
  refreshKey?: number;
  includeProposed?: boolean;
}

/** The memories of one place, such as an issue, a swarm or a room: first those that wait for review. */
export function ScopeMemoryPanel({ query, includeProposed = true, ...props }: Props) {
  // `status` comes after the spread so that it wins over one in `query`.
  const filter: MemoryQuery = { ...query, status: includeProposed ? ['active', 'proposed'] : ['active'] };
  // Neither cards nor an open dialog stay under the name of another place.
  return <PlaceMemories key={JSON.stringify([props.orgId, filter])} query={filter} {...props} />;
}

const idOf = ({ id }: MemoryItem) => id;

function PlaceMemories(props: Props) {
  const { orgId, query, writeScope, writeLabel = 'Add memory', canWrite, defaultRepoUrl } = props;
  // The query reaches the loader only through this closure. A changed one takes effect because the
  // `key` above mounts the component anew.
  const list = useRefreshed(orgId, () => listMemories(orgId, query), props.refreshKey);
  const { actions, cardActions, dialogs, writeNew } = useCuration({
    orgId,
    reload: list.reload,
    scopes: writeScope && [{ ...writeScope, label: writeLabel }],
    canAccept: canWrite,
    defaultRepoUrl,
  });
  // Both are empty until the list has loaded, and the order within each is kept: active a,
  // proposed p, active b become [p] and [a, b]. A memory with any other status would appear in
  // neither.
  const { proposed, active } = useMemo(() => {
    const having = (status: MemoryStatus) => list.data?.filter((memory) => memory.status === status) ?? [];
    return { proposed: having('proposed'), active: having('active') };
  }, [list.data]);

  // The order of the props matters. Without `canWrite` the spread adds nothing, `onOpen` is then
  // given to everybody, and `onPromote` overwrites the one from the spread.
  const cards = (memories: MemoryItem[]) => (
    <PageRows keepsPlace rows={memories} rowKey={idOf} rowHeight={CARD_HEIGHT}>
      {(memory) => (
        <div className="pb-2">
          <MemoryCard
            compact
            memory={memory}
            busy={actions.pending.includes(memory.id)}
            {...(canWrite && cardActions)}
            onOpen={cardActions.onOpen}
            onPromote={props.promotable ? cardActions.onPromote : undefined}
          />
        </div>
      )}
    </PageRows>
  );

  // The empty hint needs a loaded list of length zero, so it doesn't show before there is data.
  // “Active” gets a heading only below proposals; alone, its cards need none.
  return (
    <div>
      {writeScope && canWrite && (
        <Button size="sm" icon={Plus} className="mb-3" onClick={writeNew}>
          {writeLabel}
        </Button>
      )}
      <ListError list={list} actionError={actions.error} />
      {list.loading && <Skeleton className="mb-2 h-34 rounded-lg" />}
      {list.data?.length === 0 && <EmptyHint title={props.emptyTitle} />}
      {proposed.length > 0 && (
        <>
          <Label className="mb-2 text-warning-text">Awaiting review · {proposed.length}</Label>
          <Proposals memories={proposed} decided={actions.decided}>
            {cards(proposed)}
          </Proposals>
          {active.length > 0 && <Label className="my-2">Active · {active.length}</Label>}
        </>
      )}
      {cards(active)}
      {dialogs}
    </div>
  );
}
