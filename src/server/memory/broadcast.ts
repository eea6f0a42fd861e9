import type { Person, ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { afterCommit } from '../core/transaction';
import { connectionsIn } from '../rooms/people';
import { roomIdsIn } from '../rooms/room';
import { workspaceRoom } from '../workspaces/leave';
import { noteChange } from '../workspaces/recent-change';
import { type Reader, readerOf } from './reader';
import { type ReceiptRow, receiptRecord } from './receipt';
import { scopeIdOf, scopeOf, type Tag } from './tags';

type MemoryEvent = 'memory-updated' | 'memory-proposal' | 'memory-epoch-bumped';

/** The readers of a scope, or also the guests. */
type Audience = Tag | 'everyone';

/** By workspace, what has changed in this turn of the loop. */
const pending = perServer(() => new Map<string, Map<MemoryEvent, Set<Audience>>>());

function flush(ctx: ServerContext, orgId: string): void {
  const events = pending(ctx).get(orgId)!;
  pending(ctx).delete(orgId);
  if (!ctx.db.open) return;
  noteChange(ctx, orgId);
  const readers = new Map<string, Reader>();
  const eventsFor = ({ id }: Person) => {
    if (!readers.has(id)) readers.set(id, readerOf(ctx.db, orgId, id));
    const hears = (audience: Audience) => audience === 'everyone' || readers.get(id)!.reads(audience);
    return [...events].flatMap(([event, audiences]) => ([...audiences].some(hears) ? [event] : []));
  };
  const { adapter, sockets } = ctx.io.sockets;
  for (const socket of [...(adapter.rooms.get(workspaceRoom(orgId)) ?? [])].flatMap((id) => sockets.get(id) ?? [])) {
    for (const event of eventsFor(socket.data.person)) socket.emit(event);
  }
  for (const { socket, person } of roomIdsIn(ctx.db, orgId).flatMap((roomId) => connectionsIn(ctx, roomId))) {
    for (const event of eventsFor(person)) if (event !== 'memory-epoch-bumped') socket.emit(event);
  }
}

/** Has open screens load again. Each event makes them load everything, so changes made together send it once. */
export function broadcastMemory(ctx: ServerContext, orgId: string, audience: Audience, ...events: MemoryEvent[]): void {
  afterCommit(ctx, () => {
    if (!pending(ctx).has(orgId)) {
      pending(ctx).set(orgId, new Map());
      queueMicrotask(() => flush(ctx, orgId));
    }
    const waiting = pending(ctx).get(orgId)!;
    for (const event of events) waiting.set(event, (waiting.get(event) ?? new Set()).add(audience));
  });
}

const watchersOf = (ctx: ServerContext, { place }: ReceiptRow) =>
  scopeOf(place) === 'room' ? connectionsIn(ctx, scopeIdOf(place)) : [];

export function broadcastReceipt(ctx: ServerContext, receipt: ReceiptRow): void {
  afterCommit(ctx, () => {
    for (const { socket, person } of watchersOf(ctx, receipt)) {
      socket.emit('memory-receipt', receiptRecord(ctx.db, readerOf(ctx.db, receipt.org_id, person.id), receipt));
    }
  });
}

/** `changed` is the scope that made it stale: of a personal one only its author hears. */
export function broadcastStale(ctx: ServerContext, receipt: ReceiptRow, changed: Tag): void {
  afterCommit(ctx, () => {
    for (const { socket, person } of watchersOf(ctx, receipt)) {
      if (scopeOf(changed) === 'user' && scopeIdOf(changed) !== person.id) continue;
      socket.emit('memory-context-stale', { receiptId: receipt.id, agentId: receipt.agent_id });
    }
  });
}
