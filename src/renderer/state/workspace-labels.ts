import type { Org } from '../../common/workspaces';
import type { WorkspaceScope } from '../api/workspace-scope';

/** By whole characters, so that an emoji at the start stays one. */
const firstLetter = (text: string, count = 1) => [...text].slice(0, count).join('').toUpperCase();

/** The letter on a workspace's tile; the personal one takes it from the person's e-mail address. */
export function workspaceInitial(scope: WorkspaceScope, label: string): string {
  if (scope === 'personal') return label.includes('@') ? firstLetter(label) : 'P';
  return firstLetter(label) || 'T';
}

/** A few letters that stand for a workspace's name. */
export function workspaceCode(name: string): string {
  const words = name.trim().split(/\s+/);
  if (words.length > 1) return firstLetter(words[0]!) + firstLetter(words[1]!);
  return firstLetter(words[0]!, 3) || 'WS';
}

/** The site of a team's first allowed domain. */
export function orgWebsite(
  org: Pick<Org, 'allowedDomains'> | null | undefined,
): { label: string; href: string } | null {
  const domain = org?.allowedDomains?.map((entry) => entry.trim()).find(Boolean);
  const host = domain
    ?.replace(/^https?:\/\//i, '')
    .replace(/^www\./i, '')
    .replace(/\/.*$/s, '')
    .replace(/^@/, '')
    .toLowerCase();
  if (!host?.includes('.') || /[\s@]/.test(host)) return null;
  return { label: host, href: `https://${host}` };
}

/** Cuts a text to `max` characters; an e-mail address keeps its domain where there is room. */
export function truncateLabel(text: string, max = 24): string {
  const full = text.trim();
  if (full.length <= max) return full;
  const [local = '', domain = ''] = full.split('@');
  const room = max - domain.length - 2;
  return domain && room > 2 ? `${local.slice(0, room)}…@${domain}` : `${full.slice(0, max - 1)}…`;
}
