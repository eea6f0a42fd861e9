import { expect, test } from 'vitest';
import { cutForSlack, slackText } from './slack-text';

test.each<[string, string, string]>([
  ['formats', '# The **end**\n\n**a** *b* ~~c~~ `d < e`', '*The end*\n\n*a* _b_ ~c~ `d &lt; e`'],
  ['a format inside a word', '请**先备份**数据', '请\u200b*先备份*\u200b数据'],
  [
    'no mention',
    'All <!channel> <@U1> & [a \\<!here>](https://a.test)',
    'All &lt;!channel&gt; &lt;@U1&gt; &amp; <https://a.test|a &lt;!here&gt;>',
  ],
  [
    'links',
    '[**log**](https://a.test/?b=1&c=2) <https://a.test>',
    '<https://a.test/?b=1&amp;c=2|log> <https://a.test>',
  ],
  ['links that only the app knows', '[file](/api/x) [Bolt](mention:agent:1) ![](/api/y)', 'file Bolt Image'],
  ['a picture in a link', '[![badge](https://a.test/b.png)](https://a.test)', '<https://a.test|badge>'],
  ['lists', '2. a\n   - b\n   - [x] c\n3. d', '2. a\n    • b\n    ☑ c\n3. d'],
  ['what is nested too deeply', `${'- '.repeat(40)}**a**`, `${'- '.repeat(40)}**a**`],
  ['a quote', '> a\n>\n> b', '> a\n>\n> b'],
  ['code', '```ts\nif (a && b) {\n\n\n  "c";\n}\n```', '```\nif (a &amp;&amp; b) {\n\n\n  "c";\n}\n```'],
  ['a table', '| a | **b** |\n| - | - |\n| c & d | [e](https://a.test) |', '```\na      b\nc &amp; d  e\n```'],
  [
    'a wide table',
    `| a | b |\n| - | - |\n| [c](https://a.test) | ${'d'.repeat(80)} |`,
    `• *a*: <https://a.test|c>, *b*: ${'d'.repeat(80)}`,
  ],
])('%s in Slack’s format', async (_, markdown, text) => {
  expect(await slackText(markdown)).toBe(text);
});

test.each([
  ['123456789', 20, '123456789'],
  ['123456789 <https://a.test|there> and on', 20, '123456789 …'],
  ['12345678901 &amp; more', 20, '12345678901 …'],
  ['```\n1234567890123456789\n```', 20, '```\n12345678901…\n```'],
])('%j is cut where Slack would', (text, max, expected) => {
  expect(cutForSlack(text, max)).toBe(expected);
});
