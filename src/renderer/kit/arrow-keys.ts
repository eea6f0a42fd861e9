import type { KeyboardEvent } from 'react';

const STEPS: Record<'x' | 'y', Record<string, number>> = {
  x: { ArrowRight: 1, ArrowLeft: -1 },
  y: { ArrowDown: 1, ArrowUp: -1 },
};

/** Moves the focus among the elements that fit `selector` with the arrow keys, Home and End. */
export function moveFocus(event: KeyboardEvent<HTMLElement>, selector: string, axis: 'x' | 'y'): void {
  const step = STEPS[axis][event.key];
  if (!step && event.key !== 'Home' && event.key !== 'End') return;
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(selector)].filter(
    (stop) => !stop.matches(':disabled'),
  );
  if (stops.length === 0) return;
  event.preventDefault();
  const at = stops.indexOf(document.activeElement as HTMLElement);
  if (event.key === 'Home') stops[0]!.focus();
  else if (event.key === 'End') stops.at(-1)!.focus();
  else if (at < 0) stops.at(step === 1 ? 0 : -1)!.focus();
  else stops[(at + step! + stops.length) % stops.length]!.focus();
}

const TYPED_MS = 800;
let typed: { text: string; at: number; box?: HTMLElement } = { text: '', at: 0 };

/** Moves the focus to the next element that begins with what is being typed. */
export function moveToTyped(event: KeyboardEvent<HTMLElement>, selector: string): void {
  const { key, target } = event;
  const isLetter = [...key].length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey;
  if (!isLetter || event.nativeEvent.isComposing || (target as HTMLElement).matches('input, textarea')) return;
  const isMore = typed.box === event.currentTarget && event.timeStamp - typed.at < TYPED_MS;
  // A blank presses the element, unless it stands inside a name.
  if (key === ' ' && !(isMore && typed.text)) return;
  typed = { text: (isMore ? typed.text : '') + key.toLowerCase(), at: event.timeStamp, box: event.currentTarget };
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(selector)];
  const at = stops.indexOf(document.activeElement as HTMLElement);
  // One letter again and again goes through all that begin with it.
  const wanted = new Set(typed.text).size === 1 ? typed.text[0]! : typed.text;
  const from = wanted.length === 1 ? at + 1 : Math.max(at, 0);
  const found = [...stops.slice(from), ...stops.slice(0, from)].find(
    (stop) => !stop.matches(':disabled') && stop.textContent?.trim().toLowerCase().startsWith(wanted),
  );
  event.preventDefault();
  found?.focus();
}
