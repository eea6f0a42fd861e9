import { FileText } from 'lucide-react';
import { memo, useCallback } from 'react';
import type { Doc } from '../../../common/docs';
import { DocGlyph } from '../../content/files/doc-glyph';
import { Badge } from '../../kit/badge';
import { EmptyHint } from '../../kit/empty-hint';
import { LoadError } from '../../kit/load-error';
import { LongList } from '../../kit/long-list';
import { Skeleton } from '../../kit/skeleton';
import { cn } from '../../lib/cn';
import type { Resource } from '../../lib/resource';
import { timeAgo } from '../../lib/time-ago';
import { useOpenDoc } from '../../navigation/open-doc';
import { visibilityLook } from '../../widgets/docs/visibility';

const ROW_HEIGHT = 64;

export function DocList({ docs, isSearch }: { docs: Resource<Doc[]>; isSearch: boolean }) {
  if (docs.loading) {
    return (
      <div role="status" aria-label="Loading docs" className="flex flex-col gap-2">
        {[1, 2, 3].map((row) => (
          <Skeleton key={row} className="h-18.5" />
        ))}
      </div>
    );
  }
  return (
    <>
      {docs.error && <LoadError message={docs.error} onRetry={docs.reload} />}
      {docs.data && docs.data.length > 0 && <Rows docs={docs.data} />}
      {docs.data?.length === 0 && (
        <EmptyHint icon={FileText} title={isSearch ? 'No docs match' : 'No docs yet'}>
          {isSearch ? 'Try a different search.' : 'Create a doc, or ask an agent to write one in a room.'}
        </EmptyHint>
      )}
    </>
  );
}

const Rows = memo(function Rows({ docs }: { docs: Doc[] }) {
  // With another function the list would measure all its rows again.
  const rowKey = useCallback((index: number) => docs[index]!.id, [docs]);
  return (
    <LongList
      count={docs.length}
      rowHeight={() => ROW_HEIGHT}
      rowKey={rowKey}
      aria-label="Docs"
      role="group"
      className="min-h-0 rounded-lg border border-line bg-surface"
    >
      {(index) => <Row doc={docs[index]!} isFirst={index === 0} />}
    </LongList>
  );
});

const Row = memo(function Row({ doc, isFirst }: { doc: Doc; isFirst: boolean }) {
  const openDoc = useOpenDoc();
  return (
    <button
      type="button"
      onClick={() => openDoc(doc.id)}
      className={cn(
        'flex size-full items-center gap-3 border-line px-4 text-left transition-colors duration-(--time-hover) -outline-offset-2 hover:bg-control/50',
        !isFirst && 'border-t',
      )}
    >
      <DocGlyph size={34} />
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-2">
          <span dir="auto" className="truncate font-medium">
            {doc.title}
          </span>
          {doc.version > 1 && <Badge className="tabular-nums">v{doc.version}</Badge>}
        </span>
        {doc.summary && (
          <span dir="auto" className="block truncate text-sm text-muted">
            {doc.summary}
          </span>
        )}
      </span>
      <span className="text-sm text-muted max-sm:hidden">{visibilityLook(doc.visibility).word}</span>
      <span className="w-24 shrink-0 text-right text-xs text-faint tabular-nums">{timeAgo(doc.updatedAt)}</span>
    </button>
  );
});
