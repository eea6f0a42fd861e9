import {
  Activity,
  Bell,
  BookOpen,
  Brain,
  CircleDot,
  FolderOpen,
  Layers,
  LayoutGrid,
  type LucideIcon,
  Monitor,
  Network,
  Plug,
  Settings,
  SlidersHorizontal,
  User,
  Zap,
} from 'lucide-react';

export interface NavItem {
  href: string;
  label: string;
  icon: LucideIcon;
  /** Whether the active tab's path belongs to this entry. */
  current: (pathname: string) => boolean;
  /** A little room under it parts the groups. */
  endsGroup?: boolean;
}

/** An entry that is current on its address and on everything that begins with it. */
const item = (href: string, label: string, icon: LucideIcon, more?: Partial<NavItem>): NavItem => ({
  href,
  label,
  icon,
  current: (pathname) => pathname.startsWith(href),
  ...more,
});

const TEAMS = item('/dashboard', 'Teams', Layers, {
  current: (path) => path === '/dashboard' || path.startsWith('/room/'),
});

/** Where a page's entry leads from `pathname`: "Teams" to the session used last, and from a session to the list. */
export const pageHref = (href: string, pathname: string): string =>
  href === TEAMS.href && TEAMS.current(pathname) ? '/dashboard?all=1' : href;

export const NAV_ITEMS: readonly NavItem[] = [
  TEAMS,
  item('/issues', 'Issues', CircleDot),
  item('/swarms', 'Swarms', Network),
  item('/automations', 'Automations', Zap, { endsGroup: true }),
  item('/pulse', 'Pulse', Activity, { current: (path) => path === '/pulse' }),
  item('/wall', 'Wall', LayoutGrid, { current: (path) => path === '/wall' || path === '/board', endsGroup: true }),
  item('/knowledge', 'Knowledge', Brain),
  item('/skills', 'Skills', BookOpen),
  item('/artifacts', 'Artifacts', FolderOpen),
  item('/integrations', 'Integrations', Plug),
  item('/machines', 'Machines', Monitor, { endsGroup: true }),
  item('/settings', 'Settings', Settings, {
    current: (path) => path.startsWith('/settings') || /^\/org\/[^/]+\/settings/.test(path),
  }),
  item('/notifications', 'Notifications', Bell),
  item('/profile', 'Profile', User),
  item('/preferences', 'Preferences', SlidersHorizontal),
];

export const isAskPath = (pathname: string) => pathname === '/ask' || pathname.startsWith('/ask/');
