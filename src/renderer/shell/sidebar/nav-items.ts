import { findPage, type Page } from '../../navigation/pages';

export interface NavItem extends Pick<Page, 'label' | 'icon'> {
  href: string;
  /** Whether the active tab's path belongs to this entry. */
  current: (pathname: string) => boolean;
  /** A little room under it parts the groups. */
  endsGroup?: boolean;
}

/** An entry that is called like its page, and current on its address and on everything that begins with it. */
const item = (href: string, more?: Partial<NavItem>): NavItem => ({
  ...findPage(href)!,
  href,
  current: (pathname) => pathname.startsWith(href),
  ...more,
});

const TEAMS = item('/dashboard', { current: (path) => path === '/dashboard' || path.startsWith('/room/') });

/** Where a page's entry leads from `pathname`: "Teams" to the session used last, and from a session to the list. */
export const pageHref = (href: string, pathname: string): string =>
  href === TEAMS.href && TEAMS.current(pathname) ? '/dashboard?all=1' : href;

export const NAV_ITEMS: readonly NavItem[] = [
  TEAMS,
  item('/issues'),
  item('/swarms'),
  item('/automations', { endsGroup: true }),
  item('/pulse', { current: (path) => path === '/pulse' }),
  item('/wall', { current: (path) => path === '/wall' || path === '/board', endsGroup: true }),
  item('/knowledge'),
  item('/skills'),
  item('/artifacts'),
  item('/integrations'),
  item('/machines', { endsGroup: true }),
  item('/settings', { current: (path) => path.startsWith('/settings') || /^\/org\/[^/]+\/settings/.test(path) }),
  item('/notifications'),
  item('/profile'),
  item('/preferences'),
];

export const isAskPath = (pathname: string) => pathname === '/ask' || pathname.startsWith('/ask/');
