import { type ComponentProps, type MouseEvent, useCallback, useLayoutEffect, useMemo, useRef } from 'react';
import { desktop } from '../api/platform';
import { go, inAppHref, isExternalHref, type TabNav, useTabNav } from '../api/tab-nav';

/** The tab's record as it is at the moment of a click or an answer, not as it was when the caller was drawn. */
function useLatestNav(): () => TabNav {
  const nav = useTabNav();
  const latest = useRef(nav);
  useLayoutEffect(() => {
    latest.current = nav;
  });
  return useCallback(() => latest.current, []);
}

export interface Router {
  push: (href: string) => void;
  replace: (href: string) => void;
  back: () => void;
  refresh: () => void;
}

/** Moves the tab; stays the same object for the life of the caller. */
export function useRouter(): Router {
  const nav = useLatestNav();
  return useMemo(
    () => ({
      push: (href) => go((to) => nav().navigate(to), href),
      replace: (href) => go((to) => nav().navigate(to, { replace: true }), href),
      back: () => nav().back(),
      refresh: () => nav().reload(),
    }),
    [nav],
  );
}

/** Replaces the tab's address and draws its screen from scratch, even at the same address. */
export function useHardNavigate(): (href: string) => void {
  const nav = useLatestNav();
  return useCallback(
    (href) => {
      nav().navigate(href, { replace: true });
      nav().reload();
    },
    [nav],
  );
}

/** Reads the tab's query at the moment of the call. */
export function useReadSearch(): () => URLSearchParams {
  const nav = useLatestNav();
  return useCallback(() => new URLSearchParams(nav().search), [nav]);
}

interface LinkProps extends ComponentProps<'a'> {
  href: string;
  replace?: boolean;
  /** Without effect: there are no pages to fetch ahead and each screen scrolls for itself. */
  scroll?: boolean;
  prefetch?: boolean;
}

/** An anchor that stays in the app: a click moves the tab, with Cmd or Ctrl it opens a tab, with Shift a window. */
export function Link({
  href: address,
  replace,
  target,
  onClick,
  onAuxClick,
  scroll: _,
  prefetch: __,
  ...rest
}: LinkProps) {
  const nav = useTabNav();
  const href = inAppHref(address);

  const click = (event: MouseEvent<HTMLAnchorElement>) => {
    onClick?.(event);
    if (event.defaultPrevented) return;
    event.preventDefault();
    const background = event.metaKey || event.ctrlKey;
    if (isExternalHref(href)) void desktop.openExternal(href);
    else if (event.shiftKey) nav.openWindow(href);
    else if (background || target === '_blank') nav.openTab(href, { background });
    else nav.navigate(href, { replace });
  };

  const auxClick = (event: MouseEvent<HTMLAnchorElement>) => {
    onAuxClick?.(event);
    if (event.defaultPrevented || event.button !== 1 || isExternalHref(href)) return;
    event.preventDefault();
    nav.openTab(href, { background: true });
  };

  return <a {...rest} href={href} onClick={click} onAuxClick={auxClick} />;
}
