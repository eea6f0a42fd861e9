import { Brain } from 'lucide-react';
import type { MemoryReceipt } from '../../../common/memory';
import { counted } from '../../lib/counted';
import { knowledgeHref } from '../../navigation/knowledge-href';
import { Link } from '../../navigation/router';
import { FoldChip } from '../fold-chip';

/** Which memories of the team an agent was given before it wrote a reply. Stands in a row that wraps. */
export function MemoryUsedChip({ receipt, orgId }: { receipt: MemoryReceipt; orgId?: string | null }) {
  const { titles, stale } = receipt;
  if (titles.length === 0) return null;
  return (
    <FoldChip icon={Brain} label={`Used ${counted(titles.length, 'memory', 'memories')}`}>
      <div className="px-3 py-2 text-sm text-secondary">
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
    </FoldChip>
  );
}
