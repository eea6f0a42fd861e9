/*
 * Sums up the newest receipt in the list it is given: when the agent ran, how many memories it
 * received, their titles and tags, and a warning if some of that memory has changed since. The
 * caller loads the receipts and keeps them current; a failed load, a pending one and an empty list
 * each get an answer of their own.
 */
import { Bot } from 'lucide-react';
import type { MemoryReceipt } from '../../../common/memory';
import { Banner } from '../../kit/banner';
import { LoadError } from '../../kit/load-error';
import { Panel } from '../../kit/panel';
import { Skeleton } from '../../kit/skeleton';
import type { Resource } from '../../lib/resource';
import { timeAgo } from '../../lib/time-ago';

/** A tag begins with three parts that only name the workspace. */
const shortTag = (tag: string) => tag.split(':').slice(3).join(':') || tag;

/** Which memories an agent's last run received. */
export function LastRun({ agentLabel, receipts }: { agentLabel?: string; receipts: Resource<MemoryReceipt[]> }) {
  const name = agentLabel || 'This agent';
  // The error comes before the missing data, so a failed load offers a retry instead of a skeleton
  // that never ends.
  if (receipts.error) return <LoadError message={receipts.error} onRetry={receipts.reload} />;
  if (!receipts.data) return <Skeleton className="h-28 rounded-lg" />;
  // Takes the first entry unsorted, so the list has to come newest first. An empty list gives
  // `undefined`, which means no run yet.
  const [receipt] = receipts.data;
  if (!receipt) return <p className="text-muted">{name} hasn't run with shared memory yet.</p>;
  // `titles` and `memoryIds` run in parallel: the title at index 2 takes `memoryIds[2]` as its
  // key. Tags are shortened for display only, so "a:b:c:room:r" reads "room:r", while one with
  // three parts or fewer is shown whole.
  const { memoryIds, titles, tags, chars, profileAt } = receipt;
  return (
    <>
      {receipt.stale && (
        <Banner tone="warning">
          Memory in a scope this run used changed afterwards. The next message will pick up the latest.
        </Banner>
      )}
      <Panel className="flex flex-col gap-2.5 p-3">
        <div>
          <p className="flex items-center gap-1.5 font-medium text-ink">
            <Bot size={16} className="shrink-0 text-muted" />
            {name} · last run {timeAgo(receipt.createdAt)}
          </p>
          <p className="text-sm text-muted">
            {memoryIds.length} memories · {chars} chars · profile {profileAt ? timeAgo(profileAt) : 'not used'}
          </p>
        </div>
        <ul className="text-ui text-secondary empty:hidden">
          {titles.map((title, index) => (
            <li key={memoryIds[index]} className="truncate">
              · {title}
            </li>
          ))}
        </ul>
        <div className="flex flex-wrap gap-1">
          {tags.map((tag) => (
            <span key={tag} className="truncate rounded-xs bg-control px-1.5 py-0.5 font-mono text-2xs text-muted">
              {shortTag(tag)}
            </span>
          ))}
        </div>
      </Panel>
    </>
  );
}
