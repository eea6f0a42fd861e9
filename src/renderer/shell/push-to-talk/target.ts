import { speechAfter } from '../../api/dictation';
import { replaceWithoutFocusing, type TextField } from '../../lib/replace-as-typed';

/** A field that is dictated into, and the part of it that is dictation's to replace. */
export interface PushToTalkTarget {
  field: TextField;
  from: number;
  to: number;
  /** The selected text that the speech has taken the place of. */
  replaced: string;
  /** The field's text as dictation left it. Any other means that somebody else has changed it. */
  value: string;
  /** How many spoken words stand elsewhere in the field, or were sent or deleted. */
  settledWords: number;
  words: string[];
}

/** Alt alone: with other keys, or as AltGr, it types characters and makes shortcuts. */
export const isPushToTalkKey = (event: KeyboardEvent): boolean =>
  event.key === 'Alt' && !event.ctrlKey && !event.metaKey && !event.shiftKey && !event.getModifierState('AltGraph');

export function isPushToTalkField(element: Element | null): element is TextField {
  if (!(element instanceof HTMLTextAreaElement || element instanceof HTMLInputElement)) return false;
  const isSecret = element.type === 'password' || Boolean(element.getAttribute('autocomplete')?.includes('password'));
  // A terminal takes its keys through a hidden text area, and its programs need Alt.
  return element.selectionStart !== null && !element.readOnly && !isSecret && !element.closest('.xterm');
}

export function targetOf(field: TextField): PushToTalkTarget {
  const { value } = field;
  const from = field.selectionStart ?? value.length;
  const to = field.selectionEnd ?? from;
  return { field, from, to, replaced: value.slice(from, to), value, settledWords: 0, words: [] };
}

function write(target: PushToTalkTarget, text: string): void {
  const { field, from, to, value } = target;
  if (value.slice(from, to) === text) return;
  replaceWithoutFocusing(field, from, to, text);
  // The field may have taken less than the whole text.
  target.to = Math.max(from, to + field.value.length - value.length);
  target.value = field.value;
}

/** Takes back what dictation wrote, unless the field has been changed since. */
export function restoreField(target: PushToTalkTarget): void {
  if (target.field.value !== target.value) return;
  write(target, target.replaced);
  target.field.setSelectionRange(target.from, target.to);
}

/** `spoken` is all that was said so far. Once the field was changed otherwise, further words go in at the caret. */
export function applySpokenToField(target: PushToTalkTarget, spoken: string): void {
  const { field } = target;
  if (field.value !== target.value) {
    const caret = field.selectionEnd ?? field.value.length;
    Object.assign(target, { from: caret, to: caret, replaced: '', value: field.value });
    target.settledWords = Math.max(target.settledWords, target.words.length);
  }
  target.words = spoken.split(/\s+/).filter(Boolean);
  const fresh = target.words.slice(target.settledWords).join(' ');
  const blankAfter = /^[\p{L}\p{N}]/u.test(target.value.slice(target.to)) ? ' ' : '';
  write(target, fresh ? speechAfter(target.value.slice(0, target.from), fresh) + blankAfter : target.replaced);
}
