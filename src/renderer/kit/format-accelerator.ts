import { IS_MAC } from '../api/platform';

const MAC_KEYS: Record<string, string> = { CmdOrCtrl: '⌘', Ctrl: '⌃', Shift: '⇧', Alt: '⌥' };

/** The key caps of a shortcut, in the order in which they are held. */
export function formatAccelerator(accelerator: string): string[] {
  return accelerator.split('+').map((part) => (IS_MAC ? MAC_KEYS[part] : part === 'CmdOrCtrl' && 'Ctrl') || part);
}
