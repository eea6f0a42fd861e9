import type { MemoryScope } from '../../common/memory';
import { perServer } from '../core/per-server';
import { hashCode } from '../core/secrets';

/** Names one scope within a workspace. */
export type Tag = 'shared' | `${Exclude<MemoryScope, 'shared'>}:${string}`;

export const scopeOf = (tag: Tag) => tag.split(':', 1)[0] as MemoryScope;
export const scopeIdOf = (tag: Tag) => tag.slice(scopeOf(tag).length + 1);

const MAX_TAG = 100;

/** The tag among all workspaces, as receipts show it and Supermemory takes it. */
export function fullTag(orgId: string, tag: Tag): string {
  const full = `plove:org:${orgId}:${tag}`;
  if (full.length <= MAX_TAG && /^[\w:-]+$/.test(full)) return full;
  return `${full.replace(/[^\w:-]/g, '-').slice(0, MAX_TAG - 13)}-${hashCode(full).slice(0, 12)}`;
}

/** For a statement whose `@tags` is a JSON list. */
export const IN_TAGS = 'IN (SELECT value FROM json_each(@tags))';

/** Issues and swarms say here in which workspace one of theirs is, and what it is called. */
export const memoryPlaces = perServer(
  () => new Map<MemoryScope, (id: string) => { orgId: string; name: string } | undefined>(),
);
