/** What a person hasn't seen in a room's spaces. */

import { SPACE_CHANNEL_ID } from '../../../common/message-kinds';
import { GENERAL_SPACE_ID } from '../../../common/spaces';
import { readStoredRecord, writeStored } from '../../lib/page-storage';
import type { SpaceEntry } from './space-entry';

/** New posts of a channel: a space, or an agent by its id. */
export interface ChannelUnread {
  count: number;
  /** Of those, the ones that mention the person. */
  mentions: number;
}

export const SPACE_UNREAD_CHANNEL = SPACE_CHANNEL_ID;

export const spaceChannel = (spaceId: string): string =>
  spaceId === GENERAL_SPACE_ID ? SPACE_UNREAD_CHANNEL : `${SPACE_UNREAD_CHANNEL}:${spaceId}`;

export const isSpaceChannel = (channel: string): boolean =>
  channel === SPACE_UNREAD_CHANNEL || channel.startsWith(`${SPACE_UNREAD_CHANNEL}:`);

/** For each channel the time of the newest post that the person has seen. */
export type SpaceSeenMap = Record<string, number>;

/** Beside the channels: the first visit, for those that were never opened. */
export const BASELINE = '*';

const seenKey = (roomId: string) => `plove-space-seen:${roomId}`;

export const readSeen = (roomId: string): SpaceSeenMap | null =>
  readStoredRecord(seenKey(roomId)) as SpaceSeenMap | null;
export const writeSeen = (roomId: string, seen: SpaceSeenMap): void =>
  writeStored(seenKey(roomId), JSON.stringify(seen));

export const isMine = (entry: SpaceEntry, myUserId?: string): boolean =>
  entry.kind === 'human' && Boolean(myUserId) && entry.senderUserId === myUserId;

export const mentionsMe = (entry: SpaceEntry, myUserId?: string): boolean =>
  entry.kind === 'human' && Boolean(myUserId) && (entry.mentionUserIds ?? []).includes(myUserId!);
