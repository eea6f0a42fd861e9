import { Brain, ChevronDown } from 'lucide-react';
import { useId, useState } from 'react';
import type { MemoryReceipt } from '../../../common/memory';
import { cn } from '../../lib/cn';
import { knowledgeHref } from '../../navigation/knowledge-href';
import { Link } from '../../navigation/router';

/** Which memories of the team an agent was given before it wrote a reply. Stands in a row that wraps. */
export function MemoryUsedChip({ receipt, orgId }: { receipt: MemoryReceipt; orgId?: string | null }) {
  const [open, setOpen] = useState(false);
  const listId = useId();
  const { titles, stale } = receipt;
  if (titles.length === 0) return null;
  return (
    <>
      <button
        type="button"
        aria-expanded={open}
        aria-controls={open ? listId : undefined}
        onClick={() => setOpen(!open)}
        className="inline-flex h-6 items-center gap-1.5 rounded-md border border-line bg-surface px-2 text-xs whitespace-nowrap text-secondary transition-colors duration-(--time-hover) hover:bg-control hover:text-ink"
      >
        <Brain size={14} strokeWidth={1.75} aria-hidden />
        Used {titles.length} {titles.length === 1 ? 'memory' : 'memories'}
        <ChevronDown
          size={14}
          strokeWidth={1.75}
          aria-hidden
          className={cn('transition-transform duration-(--time-turn)', open && 'rotate-180')}
        />
      </button>
      {open && (
        <div id={listId} className="w-full rounded-md border border-line bg-surface px-3 py-2 text-sm text-secondary">
          <ul>
            {titles.map((title, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: two memories may have one title, and the list never changes
              <li key={index} className="break-words">
                · {title}
              </li>
            ))}
          </ul>
          {stale && <p className="mt-1 text-warning-text">Memory has changed since this reply</p>}
          {orgId && (
            <Link href={knowledgeHref(orgId, 'learned')} className="mt-1 inline-block text-accent-text hover:underline">
              Manage in Knowledge →
            </Link>
          )}
        </div>
      )}
    </>
  );
}
