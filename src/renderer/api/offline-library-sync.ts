import { useEffect } from 'react';
import type { HubConnectionState } from '../../common/desktop';
import { flushOfflineReplica } from './offline-replica';
import { desktop } from './platform';

const FIRST_TICK_MS = 1500;
const NEXT_ROOM_MS = 2500;
const IDLE_MS = 8000;
const AFTER_FAILURE_MS = 20_000;

/** Has the host copy the transcripts of recently opened rooms, one after the other, while enabled. */
export function useOfflineLibrarySync(enabled: boolean): void {
  useEffect(() => {
    if (!enabled) return;
    let stopped = false;
    let online = true;
    let timer = setTimeout(tick, FIRST_TICK_MS);

    const follow = (state: HubConnectionState) => {
      online = state === 'online';
    };
    let pushed = false;
    const unfollow = desktop.onConnection((state) => {
      pushed = true;
      follow(state);
    });
    desktop.bootstrap().then(
      ({ connection }) => pushed || follow(connection),
      () => {},
    );

    async function copyNextRoom(): Promise<number> {
      if (!online) return IDLE_MS;
      try {
        const [roomId] = await desktop.offline.listBackfillRoomIds(1);
        if (!roomId) return IDLE_MS;
        // What was noted before goes first: the copy is newer.
        await flushOfflineReplica();
        await desktop.offline.copyRoom(roomId);
        return NEXT_ROOM_MS;
      } catch (error) {
        console.warn('[offline] backfill failed', error);
        return AFTER_FAILURE_MS;
      }
    }
    async function tick() {
      const wait = await copyNextRoom();
      if (!stopped) timer = setTimeout(tick, wait);
    }

    return () => {
      stopped = true;
      clearTimeout(timer);
      unfollow();
    };
  }, [enabled]);
}

/** The same for a place that loads it late. Draws nothing. */
export function OfflineLibrarySync(): null {
  useOfflineLibrarySync(true);
  return null;
}
