// @vitest-environment jsdom
import { expect, test } from 'vitest';
import {
  BOARD_ROOM_IDS_KEY,
  enterWorkspacesOf,
  isWorkspaceUnchosen,
  readSelectedWorkspace,
  SELECTED_WORKSPACE_KEY,
  writeSelectedWorkspace,
} from './workspace-scope';

/** What this window hears when another one has stored its choice. */
function chooseElsewhere(scope: string) {
  const oldValue = localStorage.getItem(SELECTED_WORKSPACE_KEY);
  localStorage.setItem(SELECTED_WORKSPACE_KEY, scope);
  window.dispatchEvent(new StorageEvent('storage', { key: SELECTED_WORKSPACE_KEY, oldValue, newValue: scope }));
}

test('a choice in another window leaves this one in its workspace', () => {
  chooseElsewhere('a');
  expect(readSelectedWorkspace()).toBe('personal');
  writeSelectedWorkspace('b');
  chooseElsewhere('c');
  chooseElsewhere('d');
  expect(readSelectedWorkspace()).toBe('b');
  writeSelectedWorkspace('e');
  expect(readSelectedWorkspace()).toBe('e');
});

test('whoever signs in next, here or on another server, has chosen nothing yet, and everybody finds their choice again', () => {
  enterWorkspacesOf('owner');
  writeSelectedWorkspace('own team');
  localStorage.setItem(BOARD_ROOM_IDS_KEY, '["own session"]');
  enterWorkspacesOf('member');
  expect(isWorkspaceUnchosen()).toBe(true);
  expect(localStorage.getItem(BOARD_ROOM_IDS_KEY)).toBeNull();
  writeSelectedWorkspace('their team');
  enterWorkspacesOf('owner');
  expect(readSelectedWorkspace()).toBe('own team');
  expect(localStorage.getItem(BOARD_ROOM_IDS_KEY)).toBe('["own session"]');
  enterWorkspacesOf('member');
  expect(readSelectedWorkspace()).toBe('their team');
});

test('a window that hears of the next person after another one did leaves the workspace of the one before too', () => {
  enterWorkspacesOf('ann');
  writeSelectedWorkspace('of ann');
  chooseElsewhere('also of ann');
  localStorage.setItem('nuvra:workspaceChooser', 'ben');
  localStorage.setItem(SELECTED_WORKSPACE_KEY, 'of ben');
  enterWorkspacesOf('ben');
  expect(readSelectedWorkspace()).toBe('of ben');
});
