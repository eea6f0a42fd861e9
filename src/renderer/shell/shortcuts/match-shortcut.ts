import { SHORTCUTS } from '../../../common/shortcuts';

type Press = Pick<KeyboardEvent, 'code' | 'metaKey' | 'ctrlKey' | 'shiftKey' | 'altKey'>;

const KEY_CODES: Record<string, string> = {
  '[': 'BracketLeft',
  ']': 'BracketRight',
  ',': 'Comma',
  '/': 'Slash',
};

/** The place on the keyboard, so that a shortcut keeps its key on every layout. */
function codeFor(key: string): string {
  if (/^[a-z]$/i.test(key)) return `Key${key.toUpperCase()}`;
  if (/^\d$/.test(key)) return `Digit${key}`;
  return KEY_CODES[key] ?? key;
}

/** The action of the first shortcut that the key press fits; modifiers too many are no match. */
export function matchShortcut(press: Press, isMac: boolean): string | undefined {
  return SHORTCUTS.find(({ accelerator }) => {
    const parts = accelerator.split('+');
    const key = parts.pop()!;
    const wants = (modifier: string) => parts.includes(modifier);
    return (
      press.code === codeFor(key) &&
      press.metaKey === (isMac && wants('CmdOrCtrl')) &&
      press.ctrlKey === (wants('Ctrl') || (!isMac && wants('CmdOrCtrl'))) &&
      press.shiftKey === wants('Shift') &&
      press.altKey === wants('Alt')
    );
  })?.action;
}
