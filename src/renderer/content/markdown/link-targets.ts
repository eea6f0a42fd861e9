import { isValidElement, type ReactNode } from 'react';
import { platformConfig, WEB_URL } from '../../api/platform';
import { decodeId } from '../../lib/decode-id';
import { parseUrl } from '../../lib/parse-url';

export interface MentionTarget {
  kind: 'agent' | 'user';
  id: string;
}

/** "mention:agent:…" or "mention:user:…", the id percent-encoded. */
export function parseMentionHref(href: string | undefined): MentionTarget | null {
  const [, kind, id] = /^mention:(agent|user):(.*)$/s.exec(href ?? '') ?? [];
  if (!kind || id === undefined) return null;
  return { kind: kind as MentionTarget['kind'], id: decodeId(id) ?? id };
}

const OWN_ORIGINS = new Set(
  [platformConfig.publicWebOrigin(), WEB_URL, platformConfig.socketUrl, location.origin].map(
    (url) => parseUrl(url)?.origin,
  ),
);

/**
 * The doc that a link names. Other sites have a "docs" folder too, and so have repositories: only our own addresses
 * count, and no names of files.
 */
export function docIdFromHref(href: string): string | null {
  const url = parseUrl(href, location.origin);
  if (!url || !OWN_ORIGINS.has(url.origin) || url.pathname.includes('.')) return null;
  return decodeId(/\/docs\/([^/]+)/i.exec(url.pathname)?.[1]);
}

/**
 * Outside text may link to the web, to mail and into the app, and load nothing but web addresses and our own. An
 * address of any other scheme is emptied.
 */
export function safeUrl(url: string): string {
  const scheme = /^[^/?#]*?:/.exec(url)?.[0].toLowerCase();
  return !scheme || ['http:', 'https:', 'mailto:', 'mention:'].includes(scheme) ? url : '';
}

function textOf(children: ReactNode): string {
  if (Array.isArray(children)) return children.map(textOf).join('');
  return typeof children === 'string' || typeof children === 'number' ? String(children) : '';
}

/** What a link says, unless that is no name: an address, an essay, or nothing but other elements. */
export function linkLabel(children: ReactNode, fallback: string): string {
  const label = isValidElement(children) ? '' : textOf(children).trim();
  return label && label.length < 180 && !/^https?:\/\//i.test(label) ? label : fallback;
}
