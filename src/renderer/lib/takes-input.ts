import { createStore, useStore } from './store';

/** False while the opening logo covers the window. What lies under it is inert, and can't take the focus until then. */
export const takesInput = createStore(true);

/**
 * Whether somebody goes through the page with Tab. If the focus jumped away from under their keys, the Enter for a button
 * would send a half-written message.
 */
let isWalking = false;
// Ctrl+Tab turns to another tab.
window.addEventListener('keydown', ({ key, ctrlKey }) => (isWalking = key === 'Tab' && !ctrlKey), true);
window.addEventListener('pointerdown', () => (isWalking = false), true);

/** A read-only one takes no keys, as while it is being saved. */
const FIELD = 'input:not([readonly]), textarea, select, [contenteditable]';

/** Whether somebody is busy in another field or dialog. What opens by itself takes the focus only when nobody is. */
export function isBusyElsewhere(place?: Element): boolean {
  const focused = document.activeElement;
  // What closes lets go of the keys.
  if (focused?.closest('[inert]')) return false;
  const dialog = focused?.closest('[role=dialog]');
  if (isWalking && focused !== document.body) return true;
  return Boolean(focused?.closest(FIELD) || (dialog && !dialog.contains(place!)));
}

/** Where somebody writes on the page itself. */
export function fieldInUse(): HTMLElement | null {
  const field = document.activeElement?.closest<HTMLElement>(FIELD);
  return field && !field.closest('[role=dialog]') ? field : null;
}

/** For whoever follows a link from outside the page, as in a notice: a click on the page would have taken the keys as well. */
export const leaveField = (): void => fieldInUse()?.blur();

export const useTakesInput = (): boolean => useStore(takesInput, (value) => value);
