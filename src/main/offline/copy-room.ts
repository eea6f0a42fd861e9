import type { Auth } from '../auth';
import { serverRequest } from '../server-request';
import type { OfflineCache } from './cache';

const REQUEST_MS = 60_000;

/** An export holds no more messages than this, so one that is as long may lack older ones. */
const EXPORT_CAP = 2000;

/** Copies a room's newest messages from the server into the offline cache. Fails when the server doesn't give them. */
export type CopyRoom = (roomId: string) => Promise<void>;

export function createCopyRoom(options: {
  serverUrl: string;
  auth: Pick<Auth, 'getAuth'>;
  cache: Pick<OfflineCache, 'commitOfflineTranscript' | 'confirmOfflineTranscript'>;
}): CopyRoom {
  const { serverUrl, auth, cache } = options;
  /** What the server called each transcript when it was last copied, by person and room. */
  const copies = new Map<string, string>();

  return async (roomId) => {
    const signedIn = auth.getAuth();
    if (!signedIn) return;
    const { token, user } = signedIn;
    const copy = `${user.id} ${roomId}`;
    const known = copies.get(copy);
    const headers = { Authorization: `Bearer ${token}`, ...(known && { 'If-None-Match': known }) };
    const url = `${serverUrl}/api/rooms/${encodeURIComponent(roomId)}/export?summary=0`;
    const answer = await serverRequest(url, REQUEST_MS, { headers });
    // Who has signed out meanwhile leaves nothing behind.
    if (auth.getAuth()?.user.id !== user.id) return;
    if (answer.status === 304) {
      // Without a copy that is as new as the server's, the whole one comes next time.
      if (!cache.confirmOfflineTranscript(user.id, roomId)) copies.delete(copy);
      return;
    }
    if (!answer.ok) throw new Error(`The export of a room was refused (${answer.status}).`);
    const { messages, room } = await answer.json();
    const complete = messages.length < EXPORT_CAP;
    cache.commitOfflineTranscript(user.id, roomId, messages, { complete, room, agents: room.agents });
    if (answer.etag) copies.set(copy, answer.etag);
  };
}
