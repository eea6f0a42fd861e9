/** What managers change about the memory as a whole. */
import type { AutoMemory, BrainOptions } from '../../common/memory';
import type { ServerContext } from '../core/app';
import { transaction } from '../core/transaction';
import type { RoomRow } from '../rooms/room';
import { type Actor, addAudit } from './audit';
import { broadcastMemory } from './broadcast';
import { mirrorAnew } from './mirror';
import { optionsOf, saveOptions, saveRoomPolicy, saveSupermemoryKey, supermemoryKey } from './settings';
import { searchSupermemory } from './supermemory';

export function changeOptions(ctx: ServerContext, orgId: string, actor: Actor, patch: Partial<BrainOptions>): void {
  transaction(ctx, () => {
    const changed = saveOptions(ctx.db, orgId, patch);
    if (changed.length === 0) return;
    addAudit(ctx.db, orgId, actor, 'settings.update', { target: changed.join(', ') });
    // Guests too: whoever writes in a space must see that it is captured.
    broadcastMemory(ctx, orgId, 'everyone', 'memory-updated');
  });
}

export function changeRoomPolicy(ctx: ServerContext, room: RoomRow, actor: Actor, policy: AutoMemory): void {
  transaction(ctx, () => {
    if (!saveRoomPolicy(ctx.db, room.id, policy === 'auto')) return;
    const tag = `room:${room.id}` as const;
    addAudit(ctx.db, room.org_id, actor, 'room.auto_memory', { target: `${room.name}: ${policy}`, tag });
    broadcastMemory(ctx, room.org_id, tag, 'memory-updated');
  });
}

/** Fails with a sentence unless Supermemory takes the key. */
export async function tryKey(ctx: ServerContext, orgId: string, key: string): Promise<void> {
  await searchSupermemory(ctx, { orgId, key }, 'shared', 'connection test', optionsOf(ctx.db, orgId));
}

export function changeKey(ctx: ServerContext, orgId: string, actor: Actor, key: string | null): void {
  if (key === supermemoryKey(ctx, orgId)) return;
  transaction(ctx, () => {
    saveSupermemoryKey(ctx, orgId, key);
    addAudit(ctx.db, orgId, actor, key ? 'settings.key_set' : 'settings.key_cleared');
    if (key) mirrorAnew(ctx, orgId);
    broadcastMemory(ctx, orgId, 'shared', 'memory-updated');
  });
}
