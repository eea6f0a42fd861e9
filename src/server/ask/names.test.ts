/*
 * Checks whom a question names where a first name also begins or makes up another word, such as
 * "Ha" in "has" or "Len" in "lens".
 */
import { expect, test } from 'vitest';
import { intentOf } from './intent';

const people = ['Ann Reed', 'Ha Nguyen', 'Len Ode', 'Thi Tran'].map((name) => ({ id: name.split(' ')[0]!, name }));

test.each([
  ['anns phone number', ['Ann']],
  ['What is Ha’s phone number?', ['Ha']],
  ['Who has the phone this week?', undefined],
  ['Which lens do we use?', undefined],
])('“%s” names %s', (question, ids) => {
  expect(intentOf(question, { names: { asker: 'Ann', people } }).people?.ids).toEqual(ids);
});
