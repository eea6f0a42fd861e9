import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link } from '../navigation/router';
import { menuRowClass } from './menu-item';
import { useClosePopover } from './popover';

interface Props {
  href: string;
  icon: LucideIcon;
  onClick?: () => void;
  /** The label. */
  children: ReactNode;
}

/** A menu row that leads to a page of the app. */
export function MenuLink({ href, icon: Icon, onClick, children }: Props) {
  const close = useClosePopover();
  return (
    <Link
      href={href}
      role="menuitem"
      onClick={() => {
        close();
        onClick?.();
      }}
      className={menuRowClass}
    >
      <Icon size={16} strokeWidth={1.75} aria-hidden className="shrink-0" />
      <span className="min-w-0 truncate">{children}</span>
    </Link>
  );
}
