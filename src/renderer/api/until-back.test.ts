import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { NoAnswer } from '../lib/no-answer';

let change = () => {};
const onChange = (changed: () => void) => {
  change = changed;
  return () => {};
};
vi.mock('./platform', () => ({ desktop: { auth: { onChange } } }));
const { untilBack } = await import('./until-back');

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Nothing answers for that long. Tells how often it was asked, and by how many ids. */
async function ask(pass: () => Promise<unknown>, now?: () => number) {
  const ids: string[] = [];
  const outcome = untilBack(async (requestId) => {
    ids.push(requestId);
    throw new NoAnswer();
  }, now).then(
    () => 'answered',
    (error) => error.message,
  );
  await vi.advanceTimersByTimeAsync(5000);
  expect([ids.length, new Set(ids).size]).toEqual([3, 1]);
  await pass();
  return [await outcome, ids.length];
}

test.each<[string, () => unknown, (() => number)?]>([
  ['somebody else signs in', () => change()],
  [
    'the laptop has slept, for what would be an order by then',
    () => vi.setSystemTime(Date.now() + 3_600_000),
    () => Date.now(),
  ],
])('nothing is asked again once %s', async (_, happens, now) => {
  const pass = async () => {
    happens();
    await vi.advanceTimersByTimeAsync(2000);
  };
  expect(await ask(pass, now)).toEqual(['The server doesn’t answer.', 3]);
});
