/*
 * Checks how typed form fields turn into saved pickup settings. Each row lays its typed values
 * over the form for absent settings and compares just the listed fields, so fallbacks for blank,
 * zero and non-numeric input show directly.
 */
import { expect, test } from 'vitest';
import { pickupFormOf, pickupSettingsOf } from './pickup-form';

test.each([
  [{ delayMinutes: '0.5' }, { defaultPickupDelayMs: 30_000 }],
  [{ delayMinutes: ' ' }, { defaultPickupDelayMs: 0 }],
  [{ delayMinutes: 'abc' }, { defaultPickupDelayMs: 600_000 }],
  // For the server to refuse with its sentence.
  [{ delayMinutes: '-1' }, { defaultPickupDelayMs: -60_000 }],
  [
    { maxConcurrent: '0', maxSpawnPerBatch: 'x' },
    { maxConcurrent: 2, maxSpawnPerBatch: 10 },
  ],
  [
    { maxConcurrent: '5', maxSpawnPerBatch: '' },
    { maxConcurrent: 5, maxSpawnPerBatch: 10, machineId: null },
  ],
])('%j is saved as %j', (typed, saved) => {
  expect(pickupSettingsOf({ ...pickupFormOf(null), ...typed })).toMatchObject(saved);
});
