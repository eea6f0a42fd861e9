/** What a person last looked at in a room, so that it opens again as they left it. */
import { readStored, readStoredRecord, writeStored } from '../../lib/page-storage';
import { pinVisibleId } from './split-panes';

export interface RoomViewPrefs {
  viewMode?: 'tabs' | 'split';
  /** The agents side by side, in their order. */
  visibleIds?: string[];
  selectedAgentId?: string | null;
  /** The agent whose chat is shown; null for the room's spaces. */
  chatFilterAgentId?: string | null;
}

export const roomViewKey = (roomId: string): string => `plove:roomView:${roomId}`;

const isText = (value: unknown): value is string => typeof value === 'string';
const isIdOrNull = (value: unknown): value is string | null => value === null || isText(value);

export function readRoomViewPrefs(roomId: string): RoomViewPrefs {
  const stored = readStoredRecord(roomViewKey(roomId)) ?? {};
  const { viewMode, visibleIds, selectedAgentId, chatFilterAgentId } = stored;
  return {
    ...((viewMode === 'tabs' || viewMode === 'split') && { viewMode }),
    ...(Array.isArray(visibleIds) && { visibleIds: visibleIds.filter(isText) }),
    ...(isIdOrNull(selectedAgentId) && { selectedAgentId }),
    ...(isIdOrNull(chatFilterAgentId) && { chatFilterAgentId }),
  };
}

export function writeRoomViewPrefs(roomId: string, prefs: RoomViewPrefs): void {
  if (roomId) writeStored(roomViewKey(roomId), JSON.stringify(prefs));
}

/** For a link to the chat of an agent, which has no address of its own. */
export function openRoomOnAgent(roomId: string, agentId: string): void {
  const prefs = readRoomViewPrefs(roomId);
  // Where the room shows its agents side by side, this one has to be among them.
  const visibleIds = prefs.visibleIds && pinVisibleId(prefs.visibleIds, agentId);
  writeRoomViewPrefs(roomId, { ...prefs, visibleIds, selectedAgentId: agentId, chatFilterAgentId: agentId });
}

/** Whether the split view offers to write to all agents at once; one setting for all rooms. */
export const BROADCAST_KEY = 'plove-broadcast-enabled';
export const readBroadcastEnabled = (): boolean => (readStored(BROADCAST_KEY) ?? '1') === '1';
export const writeBroadcastEnabled = (enabled: boolean): void => writeStored(BROADCAST_KEY, enabled ? '1' : '0');
