import type { OfflineUpsertPatch, TranscriptCommitOptions } from '../../common/desktop';
import { isRecord } from '../../common/json-record';
import type { RequestHandlers } from '../../platform/shell';
import type { Auth } from '../auth';
import type { OfflineCache } from './cache';

type OfflineRequests = Omit<
  Pick<RequestHandlers, Extract<keyof RequestHandlers, `offline:${string}`>>,
  'offline:copy-room'
>;

/**
 * The pages' way to the offline cache. It never fails towards them: signed out, or after an error, they get the
 * answer of an empty cache.
 */
export function offlineHandlers(cache: OfflineCache, auth: Pick<Auth, 'currentUserId'>): OfflineRequests {
  function guard<T>(fallback: T, operation: (userId: string) => T): T {
    const userId = auth.currentUserId();
    if (!userId) return fallback;
    try {
      return operation(userId);
    } catch (error) {
      console.error('[offline]', error);
      return fallback;
    }
  }
  const stored = (operation: (userId: string) => void) =>
    guard(false, (userId) => {
      operation(userId);
      return true;
    });

  return {
    'offline:list-rooms': (_, scopeKey) =>
      guard([], (userId) => cache.listOfflineRooms(userId, String(scopeKey || 'personal'))),
    'offline:get-room': (_, roomId) => guard(null, (userId) => cache.getOfflineRoom(userId, roomId)),
    'offline:get-chat': (_, roomId, before) =>
      guard(null, (userId) => cache.getOfflineChat(userId, roomId, before ?? undefined)),
    'offline:save-rooms': (_, rooms, replaceScopeKey) =>
      stored((userId) =>
        cache.saveOfflineRooms(userId, rooms, typeof replaceScopeKey === 'string' ? replaceScopeKey : ''),
      ),
    'offline:touch-room': (_, roomId) => stored((userId) => cache.touchOfflineRoom(userId, roomId)),
    'offline:upsert-messages': (_, roomId, messages, patch) =>
      stored((userId) =>
        cache.upsertOfflineMessages(userId, roomId, messages, isRecord(patch) ? (patch as OfflineUpsertPatch) : {}),
      ),
    'offline:commit-transcript': (_, roomId, messages, opts) =>
      stored((userId) => {
        const { complete, room, agents }: Partial<TranscriptCommitOptions> = isRecord(opts) ? opts : {};
        cache.commitOfflineTranscript(userId, roomId, messages, {
          complete: Boolean(complete),
          room: isRecord(room) ? room : null,
          agents: Array.isArray(agents) ? agents : undefined,
        });
      }),
    'offline:list-backfill': (_, limit) => guard([], (userId) => cache.claimOfflineBackfill(userId, Number(limit))),
  };
}
