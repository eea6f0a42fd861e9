import { expect, test } from 'vitest';
import { cleanIpcError } from './clean-ipc-error';

test.each([
  [new Error("Error invoking remote method 'auth:sign-in': Error: No browser found."), 'No browser found.'],
  [new Error("Error invoking remote method 'auth:sign-in': No browser found."), 'No browser found.'],
  [new Error('Error: as it stands'), 'Error: as it stands'],
  ['plain text', 'plain text'],
])('%s', (error, sentence) => {
  expect(cleanIpcError(error)).toBe(sentence);
});
