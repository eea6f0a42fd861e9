/**
 * Hands what a window hears of its rooms to the host's offline cache, behind the scenes: one call for each room after a
 * short while, however much arrives. Failures only mean that the cache is a little behind.
 */
import { type ChatMessage, mergeChatMessage } from '../../common/chat';
import type { OfflineUpsertPatch, TranscriptCommitOptions } from '../../common/desktop';
import { platformConfig } from './platform';

const FLUSH_MS = 400;

interface OfflineBucket {
  messages: Map<string, ChatMessage>;
  patch: OfflineUpsertPatch;
}

let buckets = new Map<string, OfflineBucket>();
let flushTimer: ReturnType<typeof setTimeout> | null = null;

const { offline } = platformConfig;

/** Notes messages, and what else is new about the room's copy. The host gets them with the next flush. */
export function rememberOfflineUpsert(
  roomId: string,
  messages: readonly ChatMessage[],
  patch: OfflineUpsertPatch = {},
): void {
  const bucket: OfflineBucket = buckets.get(roomId) ?? { messages: new Map(), patch: {} };
  buckets.set(roomId, bucket);
  for (const message of messages) {
    if (message.id) bucket.messages.set(message.id, mergeChatMessage(bucket.messages.get(message.id), message));
  }
  const { agents, hasMoreHistory, hasMoreByAgent, clearHasMoreByAgent } = bucket.patch;
  bucket.patch = {
    agents: patch.agents ?? agents,
    hasMoreHistory: patch.hasMoreHistory ?? hasMoreHistory,
    hasMoreByAgent: patch.hasMoreByAgent ? { ...hasMoreByAgent, ...patch.hasMoreByAgent } : hasMoreByAgent,
    clearHasMoreByAgent: patch.clearHasMoreByAgent || clearHasMoreByAgent,
  };
  flushTimer ??= setTimeout(flushOfflineReplica, FLUSH_MS);
}

/** Sends all that was noted; ends when the host has answered. */
export async function flushOfflineReplica(): Promise<void> {
  if (flushTimer) clearTimeout(flushTimer);
  flushTimer = null;
  const taken = buckets;
  buckets = new Map();
  // All calls go out before any waiting: this may be the page's last moment.
  await Promise.all(
    [...taken].map(([roomId, { messages, patch }]) =>
      offline
        .upsertMessages(roomId, [...messages.values()], patch)
        .catch((error) => console.warn('[offline] upsert failed', error)),
    ),
  );
}

/** Stores a transcript as the server has it, after everything that was noted before. */
export async function rememberOfflineTranscript(
  roomId: string,
  messages: readonly ChatMessage[],
  options: TranscriptCommitOptions,
): Promise<void> {
  await flushOfflineReplica();
  await offline
    .commitTranscript(roomId, [...messages], options)
    .catch((error) => console.warn('[offline] transcript failed', error));
}

// The window closes, its page is loaded again, or the application quits and asks every window to close.
window.addEventListener('beforeunload', () => void flushOfflineReplica());
window.addEventListener('pagehide', () => void flushOfflineReplica());
