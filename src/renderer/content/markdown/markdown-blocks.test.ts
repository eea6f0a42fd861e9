import { expect, test } from 'vitest';
import { textOfTable } from './long-tables';
import { definitionsByLabel, type MarkdownBlocks, splitBlocks, withDefinitions } from './markdown-blocks';

const blocksOf = (text: string) =>
  splitBlocks(text)
    .groups.flatMap((group) => group.blocks)
    .map((block) => {
      if (block.kind === 'code') return [block.language, block.text];
      return block.kind === 'table' ? textOfTable(block) : block.source;
    });

test.each([
  ['paragraphs', 'one\nstill one\n\ntwo', ['one\nstill one', 'two']],
  ['code right after a sentence', 'See:\n```TS title="a"\na\n\nb\n```\nDone', ['See:', ['ts', 'a\n\nb'], 'Done']],
  ['code that is still being written', '~~~\na ``` b\n\n', [['', 'a ``` b\n']]],
  ['a longer fence around a shorter one', '````md\n```\nx\n```\n````', [['md', '```\nx\n```']]],
  [
    'items apart by blank lines',
    'Steps\n1. one\n\n   more\n\n2. two\n\nEnd',
    ['Steps\n1. one\n\n   more\n\n2. two', 'End'],
  ],
  ['code in an item', '- a\n  ```js\n  x\n\n  y\n  ```\n\n- b', ['- a\n  ```js\n  x\n\n  y\n  ```\n\n- b']],
  [
    'code in an item that its item ended',
    '- ```\n  x\n\ntext\n\n```\na\n\nb\n```',
    ['- ```\n  x', 'text', ['', 'a\n\nb']],
  ],
  ['indented code', '    a\n\n    b\n\nc', ['    a\n\n    b', 'c']],
  ['a picture above its caption', '<img src="a.png">\nThe **caption**', ['<img src="a.png">', 'The **caption**']],
])('cuts %s', (_, text, blocks) => {
  expect(blocksOf(text)).toEqual(blocks);
});

test('what never ends is cut between its lines, but no table, and no list that counts on its place for its numbers', () => {
  expect(blocksOf('- an item of the list\n'.repeat(600)).length).toBeGreaterThan(2);
  expect(blocksOf('1. an item of the list\n'.repeat(600))).toHaveLength(1);
  expect(blocksOf('a line of some output\n'.repeat(600)).length).toBeGreaterThan(2);
  expect(blocksOf(`| a |\n| - |\n${'| a row of a table |\n'.repeat(600)}`)).toHaveLength(1);
});

test('a text that grows by single characters is cut as if it had come at once', () => {
  const text = `| a | b |\n|---|:-:|\n${'| 1 | 2 |\n'.repeat(40)}-x | y\n- z\n| c |\n|-|\n| d |\n\nIntro\n- a\n\n1\n\n1. b\n\n# A\n## B\n\nc\n\n### D\n- e\n\n# F\n\n${'word\n\n'.repeat(40)}- x\n\n  \`\`\`sh\n  ls\n\n  \`\`\`\n\`\`\`\ncode\n\n\`\`\`\n[a]: /x\n\nend`;
  let held: MarkdownBlocks | undefined;
  for (let length = 0; length <= text.length; length++) {
    held = splitBlocks(text.slice(0, length), held);
    expect(held).toEqual(splitBlocks(text.slice(0, length)));
  }
  expect(splitBlocks('another text', held)).toEqual(splitBlocks('another text'));
});

test('an edit of one section leaves the groups of all others as they are', () => {
  const text = Array.from({ length: 20 }, (_, n) => `## ${n}\n\nwords\n\n`).join('');
  const groupsOf = (text: string) =>
    splitBlocks(text).groups.map(({ blocks }) => blocks.map((b) => 'source' in b && b.source));
  const [before, after] = [groupsOf(text), groupsOf(text.replace('## 3\n', '## 3\n\nmore\n'))];
  expect(after.filter((group, at) => `${group}` !== `${before[at]}`)).toHaveLength(1);
});

test('a block takes along what it names and others define', () => {
  const { definitions } = splitBlocks(
    '[Home]: https://a.example\n[home]: https://b.example\n[^n]: A note\n\n[x]:\n  /y',
  );
  const all = definitionsByLabel(definitions);
  expect(withDefinitions('Go [home][]!', all)).toBe('[Home]: https://a.example\n\nGo [home][]!');
  expect(withDefinitions('So[^n] and [x]', all)).toBe('[^n]: A note\n[x]:\n  /y\n\n\nSo[^n] and [x]');
  expect(withDefinitions('[Home]: https://a.example', all)).toBe('[Home]: https://a.example');
});
