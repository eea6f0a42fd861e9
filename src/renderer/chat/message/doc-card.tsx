import { ChevronRight } from 'lucide-react';
import type { MessageDoc } from '../../../common/chat';
import { DocGlyph } from '../../content/files/doc-glyph';
import { DocContent } from '../../content/markdown/doc-content';
import { Badge } from '../../kit/badge';
import { useOpenDoc } from '../../navigation/open-doc';

/** A doc that an agent wrote or changed. */
export function DocCard({ doc }: { doc: MessageDoc }) {
  const openDoc = useOpenDoc();
  return (
    <div className="group relative mt-2 max-w-130 rounded-lg border border-line bg-surface transition-colors duration-(--time-hover) hover:border-line-strong">
      <div className="max-h-75 overflow-hidden px-4 pt-4 pb-6 mask-b-from-[calc(100%-28px)]">
        {doc.change === 'updated' && (
          <Badge tone="accent" className="mb-2">
            Updated · v{doc.version}
          </Badge>
        )}
        <h3 dir="auto" className="text-xl font-semibold break-words text-ink">
          {doc.title}
        </h3>
        {doc.summary && (
          <p dir="auto" className="mt-1 break-words text-secondary">
            {doc.summary}
          </p>
        )}
        {doc.excerpt && (
          <div inert className="mt-3">
            <DocContent byAgent compact content={doc.excerpt} />
          </div>
        )}
      </div>
      <div className="flex items-center gap-3 border-t border-line px-4 py-3">
        <DocGlyph />
        <div className="min-w-0 flex-1">
          <p dir="auto" className="truncate font-medium text-ink">
            {doc.title}
          </p>
          <p className="text-sm text-muted">Doc</p>
        </div>
        <ChevronRight
          size={16}
          className="text-muted transition-transform duration-(--time-hover) group-hover:translate-x-0.5"
        />
      </div>
      {/* Over the card and not around it: the excerpt may hold links and pictures, which a button can't. */}
      <button
        type="button"
        aria-label={`Open doc: ${doc.title}`}
        onClick={() => openDoc(doc.id)}
        className="absolute inset-0 rounded-lg"
      />
    </div>
  );
}
