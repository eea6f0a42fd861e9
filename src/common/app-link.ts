/** The links with which others lead into the app. Anybody can make one, so it only opens what shows something. */
import { roomLinkPath } from './room-link';

/** Beside the rooms: lists with what stands in them. */
export const LINKED_PAGES = [
  'artifacts',
  'ask',
  'automations',
  'dashboard',
  'integrations',
  'issues',
  'knowledge',
  'machines',
  'notifications',
  'pulse',
  'settings',
  'skills',
  'swarms',
  'wall',
];
const PAGE = new RegExp(`^/(?:${LINKED_PAGES.join('|')})(?:/[\\w-]{1,100})?/?$`);
/** What of a query chooses what is shown. */
const CHOICES = ['org', 'tab', 'run'];

/** An address in the app that a link may lead to, with nothing in its query that does more; null for any other text. */
export function linkedPath(href: string | null): string | null {
  const room = roomLinkPath(href);
  const [path = '', query] = (href ?? '').split('#', 1)[0]!.split('?');
  if (room || !PAGE.test(path)) return room;
  const asked = new URLSearchParams(query);
  const kept = CHOICES.flatMap((name) => {
    const value = asked.get(name);
    return value && /^[\w-]{1,100}$/.test(value) ? `${name}=${value}` : [];
  });
  return kept.length > 0 ? `${path}?${kept.join('&')}` : path;
}

/** The link with which a browser hands that address to the app. */
export const openInAppLink = (path: string): string => `nuvra://open?path=${encodeURIComponent(path)}`;

/** The address that such a link names. */
export function pathInAppLink(link: string | undefined): string | null {
  const url = link && URL.canParse(link) ? new URL(link) : null;
  return url?.protocol === 'nuvra:' && url.host === 'open' ? linkedPath(url.searchParams.get('path')) : null;
}
