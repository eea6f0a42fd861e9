import { expect, test } from 'vitest';
import { notificationPreview, withoutMarkdownSigns } from './notification-preview';

test.each([
  ['', ''],
  ['```ts\nconst a = 1;\n```\n| a | b |\n|---|---|\n---', ''],
  [
    '## Done\r\n\r\n> 1. [x] Search **forgives** typos\n- [ ] __Twelve__ ~~new~~ tests',
    'Done Search forgives typos Twelve new tests',
  ],
  [
    'See [the notes](https://example.com/a_b) and [![chart](a.png)](b) in `some_file_name.ts`',
    'See the notes and chart in some_file_name.ts',
  ],
  ['*All* of it (*really*), but 2 * 3 * 4 and *.ts stay', 'All of it (really), but 2 * 3 * 4 and *.ts stay'],
  ['<b>Bold</b> words, **half a mark', 'Bold words, half a mark'],
  ['Failures < 5% in Europe, but 41 > 12 in Asia', 'Failures < 5% in Europe, but 41 > 12 in Asia'],
  ['Holds <!-- if a > 0 --> if a <b and c> d', 'Holds if a <b and c> d'],
  ['Results: | file | lines | and more', 'Results:'],
  ['\\*All\\* of \\_\\_init\\_\\_.py, x\\[0\\] and `a\\.b`', '*All* of __init__.py, x[0] and a\\.b'],
  ['Either a | b', 'Either a | b'],
])('%j reads %j', (markdown, preview) => expect(notificationPreview(markdown)).toBe(preview));

test('a long text is cut, never inside a character', () => {
  expect(notificationPreview('a'.repeat(200))).toHaveLength(200);
  expect(notificationPreview(`${'a'.repeat(198)} ${'b'.repeat(9)}`)).toBe(`${'a'.repeat(198)}…`);
  expect(notificationPreview('abc🙂def', 5)).toBe('abc…');
});

test('only the beginning of a long text is read, and a code block that it cuts through stays out', () => {
  expect(notificationPreview(`Done:\n\`\`\`\n${'code\n'.repeat(1000)}\`\`\`\nMore`)).toBe('Done:');
  expect(notificationPreview('['.repeat(1_000_000))).toHaveLength(200);
});

test.each([
  ['# Plan **Pay** by [Friday](https://example.com) ## Why `late`', 'Plan Pay by Friday Why late'],
  ['## Steps\n- *one*\n\n2. two', 'Steps\n- one\n\n2. two'],
  ['`__init__` takes List<T> | null | 0, see #12', '__init__ takes List<T> | null | 0, see #12'],
  ['Run ```sh npm test ``` on src/**', 'Run  npm test  on src/**'],
])('%j loses its signs and no word', (markdown, text) => {
  expect(withoutMarkdownSigns(markdown)).toBe(text);
});
