import { Layers } from 'lucide-react';
import { useState } from 'react';
import type { OrchestrationBatch } from '../../../common/issues';
import { fetchOrchestrationBatches } from '../../api/issues';
import { ChevronIcon } from '../../kit/chevron-icon';
import { cn } from '../../lib/cn';
import { writeStored } from '../../lib/page-storage';
import { useResource } from '../../lib/resource';
import { issueHref } from '../../navigation/issue-href';
import { Link } from '../../navigation/router';
import { EXPANDED_KEY, readStoredExpanded } from './panel-layout';
import { SECTION_TOGGLE_CLASS } from './panel-section';

const POLL_MS = 5000;
const SHOWN_BATCHES = 4;
const SHOWN_ITEMS = 5;

/** The issues that the room's agents filed in one go; nothing while there are none. */
export function OrchestrationBatchPanel({ roomId }: { roomId: string }) {
  const { data, error } = useResource(roomId, (roomId) => fetchOrchestrationBatches({ roomId }), { every: POLL_MS });
  const [isOpen, setOpen] = useState(readStoredExpanded);
  if (error || !data?.length) return null;
  const toggle = () => {
    writeStored(EXPANDED_KEY, isOpen ? '0' : '1');
    setOpen(!isOpen);
  };
  return (
    <section className="flex max-h-2/5 shrink-0 flex-col gap-1.5 overflow-y-auto border-t border-line p-2">
      <button
        type="button"
        title={isOpen ? 'Collapse Batches' : 'Expand Batches'}
        aria-expanded={isOpen}
        onClick={toggle}
        className={cn(SECTION_TOGGLE_CLASS, 'flex-none')}
      >
        <Layers size={12} />
        Batches <span className="mr-auto text-faint tabular-nums">{data.length}</span>
        <ChevronIcon expanded={isOpen} size={12} sideways className="text-muted" />
      </button>
      {isOpen && data.slice(0, SHOWN_BATCHES).map((batch) => <BatchCard key={batch.id} batch={batch} />)}
    </section>
  );
}

function BatchCard({ batch: { title, items } }: { batch: OrchestrationBatch }) {
  const started = items.filter(({ outcome }) => outcome === 'created' || outcome === 'spawned').length;
  const skipped = items.filter(({ outcome }) => outcome === 'skipped').length;
  return (
    <div className="rounded-lg border border-line bg-surface px-2.5 py-2 text-xs text-muted">
      <p className="truncate text-sm font-medium text-ink">{title}</p>
      <p className="mb-1">
        {started} started{skipped > 0 && ` · ${skipped} skipped`}
      </p>
      {items.slice(0, SHOWN_ITEMS).map(({ id, issueId, externalIdentifier, title, outcome }) => (
        <p key={id} className="flex whitespace-pre">
          {issueId ? (
            <Link href={issueHref(issueId)} className="truncate text-accent-text hover:underline">
              {externalIdentifier || title}
            </Link>
          ) : (
            <span className="truncate text-secondary">{title}</span>
          )}
          {` · ${outcome}`}
        </p>
      ))}
    </div>
  );
}
