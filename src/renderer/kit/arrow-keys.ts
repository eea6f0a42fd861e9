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
