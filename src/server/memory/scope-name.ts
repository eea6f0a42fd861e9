import type { ServerContext } from '../core/app';
import { roomById } from '../rooms/room';
import { repoAddress } from './repos';
import { memoryPlaces, scopeIdOf, scopeOf, type Tag } from './tags';

/** What people call a scope; undefined when its room, issue or swarm is gone. */
export function scopeName(ctx: ServerContext, orgId: string, tag: Tag): string | undefined {
  const [scope, id] = [scopeOf(tag), scopeIdOf(tag)];
  if (scope === 'shared') return 'Workspace';
  if (scope === 'user') return 'Personal';
  if (scope === 'repo') return repoAddress(ctx.db, orgId, id)?.replace(/^github\.com\//, '') ?? id;
  return (scope === 'room' ? roomById(ctx.db, id) : memoryPlaces(ctx).get(scope)?.(id))?.name;
}
