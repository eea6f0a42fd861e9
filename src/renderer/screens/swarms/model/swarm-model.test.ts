/*
 * Pins the edges of the formatting functions and of the phase steps, where one more character,
 * cent or second changes the words. The tables feed plain values to the functions. The steps are
 * drawn as one line of text, so a row shows order, hidden steps and states at once.
 */
import { expect, test } from 'vitest';
import type { Swarm } from '../../../../common/swarms';
import { swarm } from '../testing/swarm-records';
import { formatSwarmModelLabel, formatUsd, relativeTime } from './swarm-formats';
import { phaseSteps } from './swarm-meta';

test.each([
  [undefined, 'Auto'],
  [' auto ', 'Auto'],
  ['router/vendor/model', 'model'],
  ['vendor/', 'vendor/'],
  ['m'.repeat(28), 'm'.repeat(28)],
  ['m'.repeat(29), `${'m'.repeat(26)}…`],
])('the model %s reads %s', (id, label) => expect(formatSwarmModelLabel(id)).toBe(label));

// The form is chosen before rounding: 99.999 still gets cents and reads $100.00, while 100 has
// none.
test('money has cents below 100 dollars', () => {
  expect([0, 99.999, 100, 250.5].map(formatUsd)).toEqual(['$0.00', '$100.00', '$100', '$251']);
});

// The unit is chosen before rounding too, so 3599 seconds read 60m and not 1h.
test.each([
  [44, 'just now'],
  [45, '1m ago'],
  [90, '2m ago'],
  [3599, '60m ago'],
  [3600, '1h ago'],
  [86_399, '24h ago'],
  [86_400, '1d ago'],
  [-0.4, 'just now'],
  [-10, 'in 1m'],
  [-5400, 'in 2h'],
])('%d seconds back is %s', (seconds, text) => expect(relativeTime(1e9 - seconds * 1000, 1e9)).toBe(text));

test.each<[Partial<Swarm>, string]>([
  [{ status: 'draft' }, '[Plan] Research Done'],
  [{ status: 'paused' }, '✓Plan [Research] Done'],
  [{ status: 'building', phase: 'build' }, '✓Plan ✓Research Done'],
  [{ status: 'awaiting_approval', repoUrl: 'r' }, '✓Plan ✓Research [Approval] Build Done'],
  [{ status: 'failed', phase: 'build', repoUrl: 'r' }, '✓Plan ✓Research ✓Approval [Build] Done'],
  [{ status: 'done' }, '✓Plan ✓Research ✓Done'],
])('the steps of %o are %s', (fields, steps) => {
  const shown = phaseSteps(swarm(fields)).map(
    ({ label, state }) => ({ finished: `✓${label}`, current: `[${label}]`, later: label })[state],
  );
  expect(shown.join(' ')).toBe(steps);
});
