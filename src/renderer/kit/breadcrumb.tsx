import { Link } from '../navigation/router';

export interface Crumb {
  label: string;
  href?: string;
}

/** The way back from a page to its list. */
export function Breadcrumb({ crumbs }: { crumbs: Crumb[] }) {
  return (
    <nav aria-label="Breadcrumb" className="mb-2 flex items-center gap-1.5 text-sm text-muted">
      {crumbs.map(({ label, href }, index) => (
        <span key={href ?? label} className="flex gap-1.5 last:min-w-0">
          {index > 0 && <span aria-hidden>/</span>}
          {href ? (
            <Link href={href} className="hover:text-ink">
              {label}
            </Link>
          ) : (
            <span className="truncate text-secondary">{label}</span>
          )}
        </span>
      ))}
    </nav>
  );
}
