import { expect, test } from 'vitest';
import { compareNames, plainLetters } from './names';

test('lists of names count as people do, and are searched without marks', () => {
  expect(['Step 10', 'step 2', 'Ähre', 'Zoo', 'Step 1'].sort(compareNames)).toEqual([
    'Ähre',
    'Step 1',
    'step 2',
    'Step 10',
    'Zoo',
  ]);
  expect(['Größe', 'GROẞE', 'Łódź', 'Æsop'].map(plainLetters)).toEqual(['grosse', 'grosse', 'lodz', 'aesop']);
  expect(['Işık', 'İzmir', 'Ёлка', 'أَحْمَد', 'हिन्दी'].map(plainLetters)).toEqual([
    'isik',
    'izmir',
    'елка',
    'احمد',
    'हिन्दी',
  ]);
});
