import { useEffect } from 'react';
import type { HubConnectionState } from '../../common/desktop';
import { rememberOfflineTranscript } from './offline-replica';
import { desktop } from './platform';
import { exportIfChanged } from './room-files';

/** An export holds no more messages than this, so one that is as long may lack older ones. */
const EXPORT_CAP = 2000;

const FIRST_TICK_MS = 1500;
const NEXT_ROOM_MS = 2500;
const IDLE_MS = 8000;
const AFTER_FAILURE_MS = 20_000;

/** Copies the transcripts of recently opened rooms into the offline cache, one after the other, while enabled. */
export function useOfflineLibrarySync(enabled: boolean): void {
  useEffect(() => {
    if (!enabled) return;
    /** What the server called each room's transcript when it was last copied. */
    const copies = new Map<string, string>();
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
        const copied = await exportIfChanged(roomId, copies.get(roomId));
        if (stopped) return IDLE_MS;
        if (copied) {
          const { messages, room, tag } = copied;
          const options = { complete: messages.length < EXPORT_CAP, room, agents: room.agents };
          const isStored = await rememberOfflineTranscript(roomId, messages, options);
          if (isStored && tag) copies.set(roomId, tag);
          // The host may have lost the copy meanwhile, and then the whole one comes next time.
        } else if (!(await rememberOfflineTranscript(roomId, [], { complete: false, isUnchanged: true }))) {
          copies.delete(roomId);
        }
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
