import { expect, test } from 'vitest';
import { matchShortcut } from './match-shortcut';

/** "Ctrl+Shift+KeyN" as a key press. */
function press(keys: string) {
  const parts = keys.split('+');
  return {
    code: parts.pop()!,
    metaKey: parts.includes('Meta'),
    ctrlKey: parts.includes('Ctrl'),
    shiftKey: parts.includes('Shift'),
    altKey: parts.includes('Alt'),
  };
}

test.each<[string, string | undefined, string | undefined]>([
  // key press, action on macOS, action elsewhere
  ['Meta+KeyK', 'command-palette', undefined],
  ['Ctrl+KeyK', undefined, 'command-palette'],
  ['Ctrl+Tab', 'next-tab', 'next-tab'],
  ['Ctrl+Shift+Tab', 'prev-tab', 'prev-tab'],
  ['Meta+Tab', undefined, undefined],
  ['Meta+Shift+KeyN', 'new-window', undefined],
  ['Ctrl+Shift+KeyN', undefined, 'new-window'],
  ['Ctrl+Shift+Alt+KeyN', undefined, undefined],
  ['Ctrl+BracketLeft', undefined, 'go-back'],
  ['Meta+Comma', 'open-settings', undefined],
  ['Ctrl+Digit9', undefined, 'select-tab-9'],
  ['KeyK', undefined, undefined],
])('%s', (keys, onMac, elsewhere) => {
  expect(matchShortcut(press(keys), true)).toBe(onMac);
  expect(matchShortcut(press(keys), false)).toBe(elsewhere);
});
