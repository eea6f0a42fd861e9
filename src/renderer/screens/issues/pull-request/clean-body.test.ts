import { expect, test } from 'vitest';
import { cleanBody } from './clean-body';

test.each([
  ['nothing', undefined, ''],
  ['comments, pictures and their elements', '<!-- a\nb --><IMG src="x"><picture>\n<source></picture>![a](b)', ''],
  ['scripts with their content', 'a<SCRIPT x>\nalert(1)</script>b<style>p{}</style>', 'ab'],
  [
    "the vendor's links",
    '[Open](https://www.CURSOR.com/x) [cursor.com](https://example.com)',
    '[cursor.com](https://example.com)',
  ],
  ['line breaks and blocks', 'one<br/>two<p>three</p><b>four</b>', 'one\ntwothree\nfour'],
  ['white space', ' a   b \t\r\n\r\n\r\n\r\nc ', 'a b\n\nc'],
  ['a comment with a backtick before code', '<!-- ` -->Use `Map<K>`', 'Use `Map<K>`'],
  ['tags around code', '<b>`List<T>`</b>', '`List<T>`'],
  [
    'tags with all kinds of attributes',
    '<details open>\n<a\n href=\'x>y\' id=z data-a = "b">c</a ><hr/></details>',
    'c',
  ],
  ['a lone backtick', 'a ` <b>b</b>\n\nc `', 'a ` b\n\nc `'],
])('cleans %s', (_, body, cleaned) => {
  expect(cleanBody(body)).toBe(cleaned);
});

test.each([
  'Fine for amounts < 100 EUR. Above that it pays twice, so please do not merge it. The limit should be > 100',
  'It holds if a <b and c> d, or 1<2 and 3>2',
  'See <https://example.com/a?b=c> or ask <owner@example.com>',
  'Before <b="',
])('leaves the words of %j as they are', (body) => {
  expect(cleanBody(body)).toBe(body);
});

test.each([
  'Use `Promise<T>` or ``a`<b>  c``.',
  'See:\n```ts\nfunction f<T>() {\n    return 1;  \n\n\n\n} // <!-- x --> $& ![a](b)\n```\nDone.',
  '~~~~\n```\n  <div>\n~~~\n  <p>\n~~~~',
  '- item\n\n  ```\n    a < b > c\n  ```',
  '```\nnever closed  <T>',
])('leaves the code in %j as it is', (body) => {
  expect(cleanBody(body)).toBe(body);
});
