import { expect, test } from 'vitest';
import { nameText } from './name-text';

test.each([
  ['Team  Lead ', 'Team Lead'],
  ['Owner\r\n\r\nOpen http://example.com', 'Owner Open http://example.com'],
  ['\u202eevil\u202c \u2066a\u2069', 'evil a'],
  ['\u200b\ufeff\u0000', ''],
  // Some scripts and emoji are written with joiners and marks.
  ['👩\u200d💻 می\u200cخواهم', '👩\u200d💻 می\u200cخواهم'],
])('the name %j becomes %j', (typed, name) => {
  expect(nameText.parse(typed)).toBe(name);
  expect(nameText.min(1).safeParse(typed).success).toBe(name !== '');
});
