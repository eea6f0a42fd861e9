// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { BOARD_ROOM_IDS_KEY } from '../../api/workspace-scope';
import {
  readBoardFocusRoomId,
  readBoardRoomIds,
  removeBoardRoomId,
  writeBoardFocusRoomId,
  writeBoardRoomIds,
} from './board-storage';

it.each([
  ['{broken', ''],
  ['{"a":1}', ''],
  ['["b",1,"","a","b",null]', 'ba'],
  [JSON.stringify([...'abcdefghi']), 'abcdefgh'],
])('reads %s as "%s"', (stored, ids) => {
  localStorage.setItem(BOARD_ROOM_IDS_KEY, stored);
  expect(readBoardRoomIds()).toEqual([...ids]);
});

it('drops the focus with its room only', () => {
  writeBoardRoomIds(['a', 'b', 'c']);
  writeBoardFocusRoomId('b');
  removeBoardRoomId('a');
  expect(readBoardFocusRoomId()).toBe('b');
  expect(removeBoardRoomId('b')).toEqual(['c']);
  expect(readBoardFocusRoomId()).toBeNull();
});
