import { setTimeout as sleep } from 'node:timers/promises';
import type { ChatMessage } from '../../common/chat';
import type { TranscriptPage, TranscriptPages } from '../../common/transcript-pages';
import type { Auth } from '../auth';
import { serverRequest } from '../server-request';
import { missingPages, type OfflineCache } from './cache';

const SILENCE_MS = 60_000;

/** An export of an earlier server holds no more messages than this, so one that is as long may lack older ones. */
const EXPORT_CAP = 2000;

/** Earlier servers send all messages at once. */
type Export = TranscriptPages | { room: TranscriptPages['room']; messages: ChatMessage[] };

/** Brings a room that the offline cache keeps its newest messages. Fails when the server doesn't give them. */
export type CopyRoom = (roomId: string) => Promise<void>;

export function createCopyRoom(options: {
  serverUrl: string;
  auth: Pick<Auth, 'getAuth'>;
  cache: Pick<OfflineCache, 'confirmOfflineTranscript' | 'finishOfflineCopy' | 'getOfflineCopy' | 'saveOfflinePage'>;
}): CopyRoom {
  const { serverUrl, auth, cache } = options;

  async function copy(roomId: string): Promise<void> {
    const signedIn = auth.getAuth();
    if (!signedIn) return;
    const { token, user } = signedIn;
    /** Null once the person has signed out, who leaves nothing behind. */
    async function ask(part: string, tag?: string) {
      const headers = { Authorization: `Bearer ${token}`, ...(tag && { 'If-None-Match': tag }) };
      const url = `${serverUrl}/api/rooms/${encodeURIComponent(roomId)}/export?summary=0&${part}`;
      const answer = await serverRequest(url, SILENCE_MS, { headers });
      if (auth.getAuth()?.user.id !== user.id) return null;
      if (answer.ok || answer.status === 304) return answer;
      throw new Error(`The export of a room was refused (${answer.status}).`);
    }

    const held = cache.getOfflineCopy(user.id, roomId);
    if (!held) return;
    const answer = await ask('pages=1', held.tag);
    if (!answer) return;
    if (answer.status === 304) return void cache.confirmOfflineTranscript(user.id, roomId);
    const tag = answer.etag;
    const given: Export = await answer.json();
    const { room } = given;
    const finish = (complete: boolean, pages: TranscriptPage[]) =>
      cache.finishOfflineCopy(user.id, roomId, { tag, pages }, { complete, room, agents: room.agents });
    if ('messages' in given) {
      const { messages } = given;
      const complete = messages.length < EXPORT_CAP;
      const span = { from: complete ? 0 : messages[0]!.ts, until: messages.at(-1)?.ts ?? Date.now() };
      cache.saveOfflinePage(user.id, roomId, { ...span, digest: '' }, messages);
      return finish(complete, []);
    }

    const { pages, isWhole } = given;
    // The newest first: they are the ones that people miss without a line.
    let took = 0;
    for (const page of missingPages(held, pages).reverse()) {
      // On a thin line everything else has as much time as the copy.
      await sleep(took);
      const began = performance.now();
      const part = await ask(`from=${page.from}&until=${page.until}`);
      if (!part) return;
      cache.saveOfflinePage(user.id, roomId, page, (await part.json()).messages);
      took = performance.now() - began;
    }
    finish(isWhole, pages);
  }

  // One after the other, whichever windows ask.
  let last: Promise<unknown> = Promise.resolve();
  return (roomId) => {
    const copied = last.then(() => copy(roomId));
    last = copied.catch(() => {});
    return copied;
  };
}
