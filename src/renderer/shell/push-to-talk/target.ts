import { speechAfter } from '../../api/dictation';
import { replaceWithoutFocusing, type TextField } from '../../lib/replace-as-typed';
import { type Speakable, speakableEditors, type TextRange } from '../../lib/speakable';

/** A field that is dictated into, and the part of it that is dictation's to replace. */
export interface PushToTalkTarget {
  field: Speakable;
  range: TextRange;
  /** Brings back the selected text that the speech has taken the place of. */
  putBack: (written: TextRange) => void;
  /** What dictation has put into the range. */
  written: string;
  /** The field's text as dictation left it. Any other means that somebody else has changed it. */
  value: string;
  /** How many spoken words stand elsewhere in the field, or were sent or deleted. */
  settledWords: number;
  words: string[];
}

/** Alt alone: with other keys, or as AltGr, it types characters and makes shortcuts. */
export const isPushToTalkKey = (event: KeyboardEvent): boolean =>
  event.key === 'Alt' && !event.ctrlKey && !event.metaKey && !event.shiftKey && !event.getModifierState('AltGraph');

export function isPushToTalkField(element: Element | null): element is HTMLElement {
  if (element instanceof HTMLElement && speakableEditors.has(element)) return element.isContentEditable;
  if (!(element instanceof HTMLTextAreaElement || element instanceof HTMLInputElement)) return false;
  const isSecret = element.type === 'password' || Boolean(element.getAttribute('autocomplete')?.includes('password'));
  // A terminal takes its keys through a hidden text area, and its programs need Alt.
  return element.selectionStart !== null && !element.readOnly && !isSecret && !element.closest('.xterm');
}

const speakableField = (field: TextField): Speakable => ({
  text: () => field.value,
  selection() {
    const from = field.selectionStart ?? field.value.length;
    return { from, to: field.selectionEnd ?? from };
  },
  replace({ from, to }, words) {
    const { length } = field.value;
    replaceWithoutFocusing(field, from, to, words);
    // The field may have taken less than all of them.
    return { from, to: Math.max(from, to + field.value.length - length) };
  },
  remember({ from, to }) {
    const text = field.value.slice(from, to);
    return (written) => {
      replaceWithoutFocusing(field, written.from, written.to, text);
      field.setSelectionRange(from, to);
    };
  },
});

const placeIn = (field: Speakable, range: TextRange) => ({
  range,
  putBack: field.remember(range),
  written: '',
  value: field.text(),
});

/** `element` is one that `isPushToTalkField` has accepted. */
export function targetOf(element: HTMLElement): PushToTalkTarget {
  const field = speakableEditors.get(element) ?? speakableField(element as TextField);
  return { field, ...placeIn(field, field.selection()), settledWords: 0, words: [] };
}

/** Takes back what dictation wrote, unless the field has been changed since. */
export function restoreField(target: PushToTalkTarget): void {
  const { field } = target;
  if (!target.written || field.text() !== target.value) return;
  target.putBack(target.range);
  Object.assign(target, placeIn(field, field.selection()));
}

/** `spoken` is all that was said so far. Once the field was changed otherwise, further words go in at the caret. */
export function applySpokenToField(target: PushToTalkTarget, spoken: string): void {
  const { field } = target;
  if (field.text() !== target.value) {
    const caret = field.selection().to;
    Object.assign(target, placeIn(field, { from: caret, to: caret }));
    target.settledWords = Math.max(target.settledWords, target.words.length);
  }
  target.words = spoken.split(/\s+/).filter(Boolean);
  const fresh = target.words.slice(target.settledWords).join(' ');
  if (!fresh) {
    restoreField(target);
    return;
  }
  const { value, range } = target;
  const blankAfter = /^[\p{L}\p{N}]/u.test(value.slice(range.to)) ? ' ' : '';
  const text = speechAfter(value.slice(0, range.from), fresh) + blankAfter;
  if (text === target.written) return;
  target.range = field.replace(range, text);
  target.written = text;
  target.value = field.text();
}
