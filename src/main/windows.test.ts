/*
 * Exercises the window manager against a temporary user-data folder and a fake shell, so nothing
 * real is opened. State that must last over a restart passes through JSON files in that folder,
 * while the open windows are read back from the fake shell. A second call of the set-up helper on
 * the same folder stands for the next start of the application. Both folder and shell are new for
 * each test. The pure helpers for saved places, in-app addresses and link arguments are checked
 * directly with tables of values.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { isAppPath } from '../common/app-path';
import { FakeShell } from './testing/fake-shell';
import { userFiles } from './user-files';
import { createWindows, deepLinkFrom, savedBounds } from './windows';

/**
 * Two displays side by side: the first spans x 0 to 1920 and starts at y 25, the second spans x
 * 1920 to 3200. The offset of 25 makes y -25 exactly 50 pixels above the first area.
 */
const AREAS = [
  { x: 0, y: 25, width: 1920, height: 1055 },
  { x: 1920, y: 0, width: 1280, height: 1024 },
];
/**
 * Differs from the default of 1360 by 880, so a fallback to the default can't pass for a restored
 * size.
 */
const SIZE = { width: 1000, height: 700 };

let folder: string;
let shell: FakeShell;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nuvra-windows-'));
  shell = new FakeShell();
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const config = {
  serverUrl: 'http://s',
  webUrl: 'http://w',
  isDev: false,
  isClone: true,
  updateUrl: '',
  version: '1.2.3',
};
/**
 * Every call starts with empty memory but shares the folder and the shell, so `shell.opened` goes
 * on counting over several calls in one test.
 */
const setUp = () =>
  createWindows({ config, files: userFiles(folder), shell, hasLeftOwnServer: () => false, onFocus: () => {} });
const stored = (name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8'));
const tabs = (...hrefs: string[]) => ({ hrefs, activeIndex: 0, pinned: hrefs.map(() => false) });

// Without two positive numbers for the size the default applies and the place is dropped too. With
// a good size, only a bad place is dropped: x -50 is kept, -51 is not, and 3200 is where the
// second display has already ended.
test.each([
  ['nothing saved', null, { width: 1360, height: 880 }],
  ['no size', { x: 5, y: 5, width: 0, height: 700 }, { width: 1360, height: 880 }],
  ['a text for a size', { ...SIZE, width: '1000' }, { width: 1360, height: 880 }],
  ['only a size', SIZE, SIZE],
  ['a place on the second display', { x: 2000, y: 10, ...SIZE }, { x: 2000, y: 10, ...SIZE }],
  ['50 pixels over the corner', { x: -50, y: -25, ...SIZE }, { x: -50, y: -25, ...SIZE }],
  ['51 pixels over the edge', { x: -51, y: 100, ...SIZE }, SIZE],
  ['a display that is gone', { x: 3200, y: 10, ...SIZE }, SIZE],
])('the primary window opens sensibly with %s', (_, saved, bounds) => {
  expect(savedBounds(saved, AREAS)).toEqual({ bounds, maximized: false });
});

test('the place of the primary window lasts over a restart; one that is minimised keeps its last', () => {
  // Cut-off JSON reads as null, so the first start falls back to the default size.
  writeFileSync(join(folder, 'window.json'), '{"width":');
  const window = setUp().createAppWindow() as ReturnType<FakeShell['openWindow']>;
  expect(window.options.bounds).toEqual({ width: 1360, height: 880 });
  const moved = { x: 40, y: 60, width: 1111, height: 777 };
  window.normalBounds = moved;
  void window.emit('bounds');
  expect(stored('window.json')).toEqual({ ...moved, maximized: false });
  // While minimised, the bounds event must write nothing, or the next start would take over the
  // tiny rectangle set below.
  window.minimized = true;
  window.normalBounds = { x: -32000, y: -32000, width: 160, height: 28 };
  void window.emit('bounds');
  expect(stored('window.json')).toEqual({ ...moved, maximized: false });
  window.minimized = false;
  window.normalBounds = moved;
  // No bounds event follows this change, so the stored `true` can only come from the write on
  // closing.
  window.maximized = true;
  window.close();
  expect(stored('window.json')).toEqual({ ...moved, maximized: true });
  const next = setUp().createAppWindow() as typeof window;
  expect(next.options).toMatchObject({ bounds: moved, maximized: true });
});

test('secondary windows that are open at quit come back once, with their tabs', () => {
  const first = setUp();
  const primary = first.createAppWindow();
  // The first window became the primary one because none was open, so these three are secondary.
  const [kept, closed, silent] = [1, 2, 3].map(() => first.createAppWindow());
  first.rememberWindowTabs(primary, tabs('/never'));
  first.rememberWindowTabs(kept!, tabs('/room/1', '/issues'));
  first.rememberWindowTabs(closed!, tabs('/room/2'));
  // An empty report is ignored and the two tabs noted before stay. The primary window's report
  // above is ignored as well.
  first.rememberWindowTabs(kept!, tabs());
  closed!.close();
  // Must come before the windows close: from here on closing no longer drops a tab set, as it did
  // for `closed`. The window that never reported tabs leaves no entry.
  first.saveWindowSession();
  for (const window of [kept!, silent!, primary]) window.close();
  expect(stored('windows.json')).toEqual([tabs('/room/1', '/issues')]);

  const second = setUp();
  expect(second.takeSavedWindows()).toEqual([tabs('/room/1', '/issues')]);
  expect(stored('windows.json')).toEqual([]);
  expect(second.takeSavedWindows()).toEqual([]);
});

// A single foreign address drops its whole entry, not just that tab. In the good entry the absent
// index becomes 0, and `pinned` is filled up with false to the length of `hrefs`.
test.each([
  ['no JSON', '[{"hrefs":', []],
  ['no list', '{"hrefs":["/a"]}', []],
  [
    'bad entries among good ones',
    JSON.stringify([null, { hrefs: 'x' }, { hrefs: ['/a', 'https://b'] }, { hrefs: ['/c', '/d'], pinned: [true] }]),
    [{ hrefs: ['/c', '/d'], activeIndex: 0, pinned: [true, false] }],
  ],
])('a window list with %s never stops the start', (_, text, expected) => {
  writeFileSync(join(folder, 'windows.json'), text);
  expect(setUp().takeSavedWindows()).toEqual(expected);
});

test('an address is shown in the primary window, which opens when it is missing', () => {
  const windows = setUp();
  const secondary = windows.createAppWindow({ primary: false }) as ReturnType<FakeShell['openWindow']>;
  // With no primary window, any open one is focused instead, so the count stays at 1. Showing a
  // page does need the primary window and opens it.
  windows.focusPrimary();
  expect(shell.opened).toHaveLength(1);
  windows.openPage('/room/1');
  const primary = shell.opened[1]!;
  expect(primary.options.launch).toMatchObject({ isPrimary: true, initialPath: '/room/1' });
  primary.minimized = true;
  secondary.focus();
  windows.openPage('/room/2');
  expect(primary).toMatchObject({ minimized: false, focused: true });
  // The first address travelled in the launch data, so only the second one is pushed.
  expect(primary.pushed('navigate')).toEqual(['/room/2']);
  expect(secondary.pushed('navigate')).toEqual([]);
  primary.close();
  secondary.close();
  windows.focusPrimary();
  expect(shell.opened[2]?.options.launch).toMatchObject({ isPrimary: true, initialPath: null });
});

test('only addresses of the application itself count as its pages', () => {
  expect(['/room/1?a=b#c', '/', '/a//b'].filter(isAppPath)).toHaveLength(3);
  // Browsers read a backslash as a slash and skip tabs in an address, so the second and third lead
  // to another host just as the first does.
  const foreign = [
    '//evil.example',
    '/\\evil.example',
    '/\t/evil.example',
    'https://evil.example/',
    'room/1',
    '',
    null,
  ];
  expect(foreign.filter(isAppPath)).toEqual([]);
  // The scheme must open the argument and be followed by two slashes, which rules out the second
  // and third. Of the two that remain, the first wins.
  expect(deepLinkFrom(['node', 'nuvra:x', '--a=nuvra://b', 'nuvra://auth?code=1', 'nuvra://c'])).toBe(
    'nuvra://auth?code=1',
  );
});
