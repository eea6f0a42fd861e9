import { expect, test } from 'vitest';
import { moneyText, readMoney } from './money';

test.each([
  ['$ 25', 25],
  ['12,50', 12.5],
  ['12,5', 12.5],
  ['1,000', 1000],
  ['1,234,567.89', 1_234_567.89],
  ['1.', 1],
  ['007', 7],
  ['', Number.NaN],
  ['.', Number.NaN],
  ['1.2.3', Number.NaN],
  ['1.234,50', Number.NaN],
  ['1,23,4', Number.NaN],
  ['1234,567', Number.NaN],
  ['5,', Number.NaN],
])('"%s" is %d dollars', (typed, amount) => expect(readMoney(moneyText(typed))).toBe(amount));
