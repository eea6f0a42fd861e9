/** Any address; only its form matters. */
const BASE = 'http://app.invalid';

/** Whether an address from outside names a page of this application and nothing else. */
export function isAppPath(href: unknown): href is string {
  if (typeof href !== 'string' || !href.startsWith('/') || !URL.canParse(href, BASE)) return false;
  return new URL(href, BASE).origin === BASE;
}
