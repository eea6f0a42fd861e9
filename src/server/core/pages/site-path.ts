/** A path of this site with its query, or null for anything that would lead elsewhere. */
export function sitePath(text: unknown): string | null {
  if (typeof text !== 'string' || !text.startsWith('/')) return null;
  // Read as a browser reads it: backslashes, tabs and dots can hide another host.
  const base = 'http://site.invalid';
  if (!URL.canParse(text, base)) return null;
  const url = new URL(text, base);
  return url.origin === base && !url.pathname.startsWith('//') ? url.pathname + url.search : null;
}
