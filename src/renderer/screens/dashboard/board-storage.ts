/** Which rooms are pinned to the Wall, in their order, and which of them is in front. */
import { BOARD_FOCUS_ROOM_ID_KEY, BOARD_ROOM_IDS_KEY } from '../../api/workspace-scope';
import { readStored, readStoredJson, removeStored, writeStored } from '../../lib/page-storage';

export const MAX_BOARD_ROOMS = 8;

/** As many different ids as the Wall has places for. */
export const pinnable = (ids: readonly unknown[]): string[] =>
  [...new Set(ids)].filter((id): id is string => typeof id === 'string' && id !== '').slice(0, MAX_BOARD_ROOMS);

export function readBoardRoomIds(): string[] {
  const stored = readStoredJson(BOARD_ROOM_IDS_KEY);
  return Array.isArray(stored) ? pinnable(stored) : [];
}

export function writeBoardRoomIds(ids: readonly string[]): void {
  const pinned = pinnable(ids);
  writeStored(BOARD_ROOM_IDS_KEY, JSON.stringify(pinned));
  if (!pinned.includes(readBoardFocusRoomId() ?? '')) writeBoardFocusRoomId(null);
}

export const readBoardFocusRoomId = (): string | null => readStored(BOARD_FOCUS_ROOM_ID_KEY)?.trim() || null;

export function writeBoardFocusRoomId(id: string | null): void {
  if (id) writeStored(BOARD_FOCUS_ROOM_ID_KEY, id);
  else removeStored(BOARD_FOCUS_ROOM_ID_KEY);
}

export function removeBoardRoomId(id: string): string[] {
  const rest = readBoardRoomIds().filter((pinned) => pinned !== id);
  writeBoardRoomIds(rest);
  return rest;
}
