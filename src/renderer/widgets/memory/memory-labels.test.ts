/*
 * Pins when a title is cut from the text below it.
 */
import { expect, test } from 'vitest';
import { textBelow } from './memory-labels';

// `null` expects the text unchanged, while '' is a real result that `??` lets through. “Retry
// payouts” has no closing mark, so its text stays whole.
test.each([
  ['Payouts now wait.', '27 December 2026: Payouts now wait. Changed `a.ts`.', '27 December 2026: Changed `a.ts`.'],
  ['Payouts now wait.', '27 December 2026: Payouts now wait.', ''],
  ['Retry payouts', '27 December 2026: Retry payouts twice a day.', null],
  ['Ports.', 'Ports. Staging listens on 8443.', null],
])('below “%s” its sentence isn’t said again in “%s”', (title, text, shown) => {
  expect(textBelow(title, text)).toBe(shown ?? text);
});
