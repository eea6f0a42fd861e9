import { createContext, useContext, useMemo } from 'react';
import { linkedPath } from '../../common/app-link';
import { isAppPath } from '../../common/app-path';
import { desktop, platformConfig, WEB_URL } from './platform';

/** Where one tab is and how it moves. Changes only with the tab's own history. */
export interface TabNav {
  tabId: string;
  /** Rises with each reload of the tab. */
  reloadKey?: number;
  href: string;
  pathname: string;
  search: string;
  params: Record<string, string>;
  canGoBack: boolean;
  canGoForward: boolean;
  navigate(href: string, options?: { replace?: boolean }): void;
  back(): void;
  forward(): void;
  reload(): void;
  openTab(href: string, options?: { background?: boolean }): void;
  openWindow(href: string): void;
}

export const TabNavContext = createContext<TabNav | null>(null);

export function useTabNav(): TabNav {
  const nav = useContext(TabNavContext);
  if (!nav) throw new Error('useTabNav must be used inside the desktop shell');
  return nav;
}

export const usePathname = () => useContext(TabNavContext)?.pathname ?? '';

export function useSearchParams(): URLSearchParams {
  const { search } = useTabNav();
  return useMemo(() => new URLSearchParams(search), [search]);
}

export const useParams = () => useTabNav().params;

export function splitHref(href: string): { pathname: string; search: string } {
  const place = href.split('#', 1)[0] ?? '';
  const mark = place.indexOf('?');
  return mark < 0
    ? { pathname: place || '/', search: '' }
    : { pathname: place.slice(0, mark) || '/', search: place.slice(mark) };
}

export const isExternalHref = (href: string) => /^(https?:|mailto:)/i.test(href);

/** An address may come from a connected tool, so only web and mail addresses and paths of the app count. */
export const opensSomething = (href?: string | null): href is string =>
  Boolean(href && (isExternalHref(href) || isAppPath(href)));

/** A link of this server to an invite or a page of the app as its path there; any other address as it is. */
export function inAppHref(href: string): string {
  const own = [platformConfig.publicWebOrigin(), WEB_URL].find((address) => href.startsWith(`${address}/`));
  const path = own === undefined ? '' : href.slice(own.length);
  return /^\/(?:org-)?invite\/[^/?#]+\/?(?:[?#]|$)/.test(path) ? path : (linkedPath(path) ?? href);
}

/** Outside links go to the system's browser, all others to the given navigation. */
export function go(navigate: (href: string) => void, address: string): void {
  const href = inAppHref(address);
  if (isExternalHref(href)) void desktop.openExternal(href);
  else navigate(href);
}
