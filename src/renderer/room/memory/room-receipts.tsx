/*
 * Loads the receipts of a room's runs and merges what the socket announces into the held list. The
 * provider does this once for the room and shares the result through context, while a caller that
 * wants one agent's receipts uses the hook directly and holds a separate list.
 */
import { createContext, type ReactNode, useContext } from 'react';
import type { MemoryReceipt } from '../../../common/memory';
import { fetchReceipts } from '../../api/memories';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { useLiveResource, useRoomEvent } from '../context/use-live-resource';

/**
 * One shared array, so that having no receipts doesn't hand a new value to the context's readers
 * on each draw.
 */
const NONE: MemoryReceipt[] = [];

/** The latest receipts of the open room's runs, or of one agent's, newest first and kept current by the socket. */
export function useLiveReceipts(orgId: string | null, filter: { agentId?: string; limit: number }) {
  const { roomId } = useRoomContext();
  const { agentId } = filter;
  const receipts = useLiveResource(orgId && `${orgId} ${roomId} ${agentId}`, () =>
    fetchReceipts(orgId!, { runKind: 'room', runRef: roomId, ...filter }),
  );
  // The same filter as the fetch, applied by hand to what is pushed.
  useRoomEvent('memory-receipt', (receipt) => {
    if (receipt.runKind !== 'room' || receipt.runRef !== roomId || (agentId && receipt.agentId !== agentId)) return;
    // Dropping the same id first moves a repeated receipt to the front without doubling it. The
    // list isn't cut back to `limit`.
    receipts.update((held) => [receipt, ...(held ?? NONE).filter(({ id }) => id !== receipt.id)]);
  });
  // Needs no filter: an id that isn't held changes nothing.
  useRoomEvent('memory-context-stale', ({ receiptId }) =>
    receipts.update((held) => held?.map((each) => (each.id === receiptId ? { ...each, stale: true } : each)) ?? null),
  );
  return receipts;
}

const ReceiptsContext = createContext(NONE);

/** Loads them once for all transcripts of the room. */
export function RoomReceiptsProvider({ children }: { children: ReactNode }) {
  const orgId = useRoomValue(({ roomInfo }) => roomInfo?.orgId ?? null);
  const { data } = useLiveReceipts(orgId, { limit: 200 });
  return <ReceiptsContext value={data?.length ? data : NONE}>{children}</ReceiptsContext>;
}

export const useRoomReceipts = (): MemoryReceipt[] => useContext(ReceiptsContext);
