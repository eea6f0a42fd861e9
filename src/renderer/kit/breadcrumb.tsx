import { ChevronRight } from 'lucide-react';
import { Link } from '../navigation/router';

export interface Crumb {
  label: string;
  href?: string;
}

/** The way back from a page to its list. */
export function Breadcrumb({ crumbs, chevrons = false }: { crumbs: Crumb[]; chevrons?: boolean }) {
  return (
    <nav aria-label="Breadcrumb" className="mb-2 flex items-center @3xl:-mt-2 gap-1.5 text-sm text-muted">
      {crumbs.map(({ label, href }, index) => (
        <span key={`${href} ${label}`} className="flex items-center gap-1.5 last:min-w-0">
          {index > 0 && (chevrons ? <ChevronRight size={12} className="shrink-0" /> : <span aria-hidden>/</span>)}
          {href ? (
            <Link href={href} className="hover:text-ink">
              {label}
            </Link>
          ) : (
            <span dir="auto" aria-current="page" className="truncate text-secondary">
              {label}
            </span>
          )}
        </span>
      ))}
    </nav>
  );
}
