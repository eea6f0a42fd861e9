/*
 * Shows proposals that wait for a decision above the memories that were learned automatically,
 * grouped by age. One load brings both lists; the active one goes through learnedBuckets at each
 * render, and the length of the other is reported to the parent. The buttons act through
 * useCuration, which gets the feed's reload and supplies the dialogs rendered at the end.
 * Forgetting a memory edits the held feed in place of loading it again.
 */
import { Trash2 } from 'lucide-react';
import { useEffect } from 'react';
import type { MemoryItem } from '../../../../common/memory';
import { listMemories } from '../../../api/memories';
import { Button } from '../../../kit/button';
import { DecisionButtons } from '../../../kit/decision-list';
import { EmptyHint } from '../../../kit/empty-hint';
import { Label } from '../../../kit/label';
import { PageRows } from '../../../kit/page-rows';
import { Panel } from '../../../kit/panel';
import { SectionHeader } from '../../../kit/section-header';
import { Skeleton } from '../../../kit/skeleton';
import { cn } from '../../../lib/cn';
import { timeAgo } from '../../../lib/time-ago';
import { useRefreshed } from '../../../lib/use-refreshed';
import { useTick } from '../../../lib/use-tick';
import { Link } from '../../../navigation/router';
import { ListError } from '../../../widgets/memory/list-error';
import { KindBadge, ScopeBadge } from '../../../widgets/memory/memory-badges';
import { MemoryText, Proposals } from '../../../widgets/memory/memory-card';
import { useCuration } from '../../../widgets/memory/use-curation';
import { learnedBuckets, SOURCE_LABEL, sourceLink } from './learned';
import { RefreshButton } from './refresh-button';

interface Props {
  orgId: string;
  /**
   * Handed to useRefreshed beside the workspace, so the parent can ask for a new load by changing
   * it.
   */
  refreshKey: number;
  /** Whether Supermemory has the workspace's memories. */
  hasService?: boolean;
  /** Gets the number of proposals after every load. */
  onCountChange?: (count: number) => void;
}

/**
 * Kept outside the component, so useRefreshed gets the same function at each render.
 */
async function loadFeed(orgId: string) {
  // Both requests run at the same time, and if either fails the whole load fails, so the feed does
  // not show one half without the other.
  const [active, review] = await Promise.all([
    listMemories(orgId, { status: ['active'], limit: 300 }),
    listMemories(orgId, { status: ['proposed'], limit: 100 }),
  ]);
  return { active, review };
}

/**
 * Defined once, so the row lists get the same key function at each render.
 */
const idOf = ({ id }: MemoryItem) => id;

/** What waits for a person's review, and what was saved without one. */
export function LearnedFeed({ orgId, refreshKey, hasService, onCountChange }: Props) {
  const feed = useRefreshed(orgId, loadFeed, refreshKey);
  // The dialogs have to be rendered below, or opening and rejecting would have nothing to show
  // them in.
  const { actions, cardActions, dialogs } = useCuration({ orgId, reload: feed.reload });
  const { onOpen, onReject } = cardActions;
  // "Today" is over one day, also where the tab was left open.
  useTick(60_000);
  // Computed at each render because the result depends on the clock: a memory that was 23 hours
  // and 59 minutes old moves from "Today" to "This week" at a later tick without a load. Without
  // data this stays empty instead of [], so "Nothing learned" waits for a finished load.
  const buckets = feed.data && learnedBuckets(feed.data.active, Date.now());
  const review = feed.data?.review;
  // Runs when the review array is another one, not at each tick. A load that finds no proposals
  // still reports, since an empty array is truthy and its length 0 is a valid count. The parent
  // should pass a stable callback, as a new one at each render would run this each time.
  useEffect(() => {
    if (review) onCountChange?.(review.length);
  }, [review, onCountChange]);

  // The callback given to actions.forget takes the memory out of the held active list by its id.
  // Spreading the held feed keeps the same review array, so the count is not reported again. If no
  // feed is held, the value is passed through as it is.
  const forget = (memory: MemoryItem) =>
    actions.forget(memory, () =>
      feed.update((held) => held && { ...held, active: held.active.filter(({ id }) => id !== memory.id) }),
    );

  // The review section disappears when there are no proposals, while the learned section stays,
  // because it carries the refresh button and the loading and empty states. Rows are locked one by
  // one: each compares its own id with the pending ones.
  return (
    <div>
      <ListError list={feed} actionError={actions.error} />
      {review && review.length > 0 && (
        <section aria-label="Needs review" className="mb-6">
          <SectionHeader
            title="Needs review"
            description="Only things Nuvra won't save on its own: text that reads like instructions to agents, and teammates' suggestions for team-wide memory."
          />
          <Proposals memories={review} decided={actions.decided}>
            <PageRows rows={review} rowKey={idOf} rowHeight={72}>
              {(memory) => (
                <div className="pb-2">
                  <article
                    aria-label={memory.title}
                    className={cn(
                      'flex items-center gap-4 rounded-lg border border-warning-line bg-surface px-4 py-2.5',
                      // The buttons stand below all that they decide on.
                      memory.wordings?.length && 'items-end',
                    )}
                  >
                    <MemoryText memory={memory} lines={2} onOpen={onOpen} />
                    <DecisionButtons disabled={actions.pending.includes(memory.id)} className="shrink-0 gap-1.5">
                      <Button size="sm" variant="success" onClick={() => onOpen(memory)}>
                        Review
                      </Button>
                      <Button size="sm" variant="ghost" onClick={() => onReject(memory)}>
                        Dismiss
                      </Button>
                    </DecisionButtons>
                  </article>
                </div>
              )}
            </PageRows>
          </Proposals>
        </section>
      )}
      <section aria-label="Learned automatically">
        <SectionHeader
          title="Learned automatically"
          description={`Saved from finished runs, issues, swarms and agents, with secrets in known forms removed.${hasService ? ' Supermemory pulls out the facts and keeps them current.' : ''} Forget anything that's wrong.`}
          actions={<RefreshButton list={feed} />}
        />
        {feed.loading && <Skeleton className="h-40 rounded-lg" />}
        {buckets?.length === 0 && <EmptyHint title="Nothing learned" />}
        {buckets?.map(({ label, memories }) => (
          <div key={label} className="mb-5">
            <Label className="mb-2 px-4">
              {label} · {memories.length}
            </Label>
            <Panel>
              <PageRows keepsPlace rows={memories} rowKey={idOf} rowHeight={100}>
                {(memory) => (
                  <LearnedRow
                    memory={memory}
                    isFirst={memory === memories[0]}
                    busy={actions.pending.includes(memory.id)}
                    onOpen={onOpen}
                    onForget={forget}
                  />
                )}
              </PageRows>
            </Panel>
          </div>
        ))}
      </section>
      {dialogs}
    </div>
  );
}

interface RowProps {
  memory: MemoryItem;
  /**
   * Drops the top border, which would otherwise double the edge of the panel. It is found by
   * comparing with the first memory of the bucket, so each bucket has its own first row.
   */
  isFirst: boolean;
  /**
   * True while an action on this memory is pending, which disables its Forget button.
   */
  busy: boolean;
  onOpen: (memory: MemoryItem) => void;
  onForget: (memory: MemoryItem) => void;
}

/**
 * Gets its callbacks with the memory as an argument, so the feed can pass the same two functions
 * to each row.
 */
function LearnedRow({ memory, isFirst, busy, onOpen, onForget }: RowProps) {
  // Null when none of the evidence leads anywhere, and the row then has no link.
  const source = sourceLink(memory);
  return (
    <article aria-label={memory.title} className={cn('flex gap-4 px-4 py-3', !isFirst && 'border-t border-line')}>
      <MemoryText memory={memory} lines={2} onOpen={onOpen}>
        <span className="mb-1.5 flex flex-wrap items-center gap-1.5 text-xs text-muted">
          <KindBadge kind={memory.kind} compact />
          <ScopeBadge memory={memory} />
          {SOURCE_LABEL[memory.source]} · {timeAgo(memory.createdAt)}
        </span>
      </MemoryText>
      <div className="flex shrink-0 flex-col items-end gap-1">
        <Button
          size="sm"
          variant="ghost"
          icon={Trash2}
          disabled={busy}
          className="hover:bg-danger-soft hover:text-danger-text"
          onClick={() => onForget(memory)}
        >
          Forget
        </Button>
        {source && (
          <Link href={source.href} className="px-2 text-sm text-accent-text hover:underline">
            {source.label} →
          </Link>
        )}
      </div>
    </article>
  );
}
