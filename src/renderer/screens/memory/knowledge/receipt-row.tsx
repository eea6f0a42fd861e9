import type { MemoryReceipt } from '../../../../common/memory';
import { Badge } from '../../../kit/badge';
import { timeAgo } from '../../../lib/time-ago';
import { runKindLabel } from '../../../widgets/memory/memory-labels';

export function ReceiptRow({ r }: { r: MemoryReceipt }) {
  return (
    <li className="flex flex-col gap-0.5 px-4 py-2.5">
      <div className="flex items-baseline gap-2">
        <span className="min-w-0 flex-1 text-ui text-ink">
          {runKindLabel(r)} run · {r.memoryIds.length} memories · {r.tags.length} scopes
          {r.profileAt ? ' · profile' : ''}
        </span>
        {r.stale && <Badge tone="warning">memory changed since</Badge>}
        <span className="shrink-0 text-xs text-faint tabular-nums">{timeAgo(r.createdAt)}</span>
      </div>
      {r.titles.length > 0 && (
        <p dir="auto" className="line-clamp-2 text-sm break-words text-muted">
          {r.titles.join(' · ')}
        </p>
      )}
      <p className="truncate font-mono text-2xs text-faint">
        q#{r.queryHash} · {r.chars} chars{r.requestIds[0] && ` · req ${r.requestIds[0].slice(0, 12)}`}
      </p>
    </li>
  );
}
