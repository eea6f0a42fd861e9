import { micromark } from 'micromark';
import { expect, test } from 'vitest';
import { withClosedCode } from './closed-code';

test.each([
  ['```python\nprint(1'],
  ['Look:\n\n1. ```ts\n   const a = 1;'],
  ['- one\n  ~~~\n  two'],
  ['> ```\n> quoted'],
  ['````md\n```\ninner\n```'],
  ['```\nclosed\n```\n\nAnd ```` inline'],
  ['1. ```\n   closed\n   ```'],
])('what follows %j is no code', (cut) => {
  expect(micromark(`${withClosedCode(cut)}\n\nNext`)).toMatch(/\n<p>Next<\/p>$/);
});
