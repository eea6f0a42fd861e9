import { expect, it } from 'vitest';
import { checkScreens, PLANNED } from './every-route';

const names = PLANNED.map(({ name }) => name);
const { open, page } = checkScreens(names.slice(0, names.indexOf('pulse')));

it('a line of a pull request takes a comment by keys alone', async () => {
  await open('pull-files');
  await page().getByRole('group', { name: 'Changed lines' }).focus();
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page().keyboard.press(key);
  const comment = page().getByLabel('Comment on retry-policy.ts:2').and(page().locator(':focus'));
  expect(await comment.inputValue()).toBe('');
});
