import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn';
import { Link } from '../navigation/router';
import { menuLabel, menuRowClass, WITH_ABOUT } from './menu-item';
import { useClosePopover } from './popover';

interface Props {
  href: string;
  icon: LucideIcon;
  onClick?: () => void;
  /** The label. */
  children: ReactNode;
  /** What it does, where the label may mean more than one thing. */
  about?: string;
}

/** A menu row that leads to a page of the app. */
export function MenuLink({ href, icon: Icon, onClick, children, about }: Props) {
  const close = useClosePopover();
  return (
    <Link
      href={href}
      role="menuitem"
      onClick={() => {
        close();
        onClick?.();
      }}
      aria-description={about}
      className={cn(menuRowClass, about && WITH_ABOUT)}
    >
      <Icon size={16} className="shrink-0" />
      {menuLabel(children, about)}
    </Link>
  );
}
