/*
 * Shows a swarm's posts by channel, with a composer above them when posting is allowed. The posts
 * are sorted once and split into one list per filter, since each filter button shows its count.
 * The chosen filter is an index that ties the buttons, the split lists and the visible rows
 * together. Which posts are unfolded is kept here and passed down to the cards.
 */
import { useCallback, useMemo, useState } from 'react';
import { SWARM_CHANNELS, type SwarmAgent, type SwarmPost } from '../../../../common/swarms';
import { Button } from '../../../kit/button';
import { PageRows } from '../../../kit/page-rows';
import { labelFor } from '../model/swarm-formats';
import { BoardComposer, type BoardComposerProps } from './board-composer';
import { PostCard } from './post-card';

/**
 * The order is what the filter index refers to, and the first entry is the one chosen at the
 * start. Filters may overlap: a post in "task:7" is counted under All and under Task threads.
 */
const CHANNELS: { label: string; shows: (post: SwarmPost) => boolean }[] = [
  { label: 'All', shows: () => true },
  ...SWARM_CHANNELS.map((name) => ({ label: `#${name}`, shows: ({ channel }: SwarmPost) => channel === name })),
  { label: 'Task threads', shows: ({ channel }) => channel.startsWith('task:') },
];

const POST_HEIGHT = 160;
const postId = ({ id }: SwarmPost) => id;

interface Props extends BoardComposerProps {
  posts: SwarmPost[];
  agents: SwarmAgent[];
  canPost: boolean;
}

/** What agents and people have posted, newest first. */
export function SwarmBoard({ posts, agents, canPost, ...composer }: Props) {
  const [filter, setFilter] = useState(0);
  // Depends on the posts alone, so switching the filter only picks another list that is already
  // made.
  const byChannel = useMemo(() => {
    const newestFirst = posts.toSorted((a, b) => b.createdAt - a.createdAt);
    return CHANNELS.map(({ shows }) => newestFirst.filter(shows));
  }, [posts]);
  // Never undefined, because the filter starts at 0 and is set only to indexes of CHANNELS, from
  // which these lists are mapped.
  const visible = byChannel[filter]!;
  // Not the card's own state: a card that is scrolled away is unmounted.
  const [unfolded, setUnfolded] = useState<string[]>([]);
  // Working from the previous ids lets the dependency list stay empty. The function then keeps its
  // identity, which the memoized cards rely on.
  const toggle = useCallback(
    (id: string) => setUnfolded((ids) => (ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id])),
    [],
  );
  // Joined into a string and not passed as an array, because equal strings pass the card's memo
  // check while a new array would not. Ids with an empty label are dropped, so they leave no
  // double spaces.
  const handles = (ids: string[]) =>
    ids
      .map((id) => labelFor(agents, id))
      .filter(Boolean)
      .join(' ');

  // The key on the rows remounts them when the filter changes, so one channel's place in the list
  // isn't carried over to another. Unfolded ids live outside the rows and survive that.
  return (
    <div className="flex flex-col gap-3">
      {canPost && <BoardComposer {...composer} />}
      <fieldset aria-label="Channels" className="flex flex-wrap gap-1">
        {CHANNELS.map(({ label }, index) => (
          <Button
            key={label}
            size="sm"
            variant="ghost"
            aria-pressed={index === filter}
            className="font-normal aria-pressed:bg-control aria-pressed:text-ink"
            onClick={() => setFilter(index)}
          >
            {label} <span className="text-faint tabular-nums">{byChannel[index]!.length}</span>
          </Button>
        ))}
      </fieldset>
      {visible.length === 0 && (
        <p className="rounded-lg border border-dashed border-line-strong px-4 py-8 text-center text-ui text-muted">
          Nothing here yet. The orchestrator posts its plan on the first cycle.
        </p>
      )}
      <PageRows key={filter} rows={visible} rowKey={postId} rowHeight={POST_HEIGHT} keepsPlace>
        {(post) => (
          <div className="pb-2">
            <PostCard
              post={post}
              mentions={handles(post.mentions)}
              isUnfolded={unfolded.includes(post.id)}
              onToggle={toggle}
            />
          </div>
        )}
      </PageRows>
    </div>
  );
}
