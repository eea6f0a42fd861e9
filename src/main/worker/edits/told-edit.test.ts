import { expect, test } from 'vitest';
import { settleEdit, type ToldEdit } from './told-edit';

const bytes = (text: string | null) => (text === null ? null : Buffer.from(text, 'latin1'));
const utf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le').toString('latin1');

interface Case {
  told: ToldEdit;
  copies?: (string | null)[];
  disk: string | null;
  expected: { before: string | null; after: string | null } | null;
}

const patch = '@@ -1,3 +1,3 @@\n a\n-b\n+B\n c\n';

test.each<[what: string, Case]>([
  ['a new file', { told: { before: null, after: 'a\n' }, disk: 'a\n', expected: { before: null, after: 'a\n' } }],
  [
    'texts without their line ends: the copy has them',
    {
      told: { before: 'a\nb\nc\n', after: 'a\nB\nc\n' },
      copies: ['a\r\nb\nc\r\n'],
      disk: 'a\r\nB\nc\r\n',
      expected: { before: 'a\r\nb\nc\r\n', after: 'a\r\nB\nc\r\n' },
    },
  ],
  [
    'an outdated copy: the disk has the line ends',
    {
      told: { before: 'a\nb\nc\n', after: 'a\nB\nc\n' },
      copies: ['x\r\n'],
      disk: 'a\r\nB\r\nc\r\n',
      expected: { before: 'a\r\nb\r\nc\r\n', after: 'a\r\nB\r\nc\r\n' },
    },
  ],
  [
    'a second edit that was quicker than the report',
    {
      told: { before: 'a\nb\nc\n', after: 'a\nB\nc\n' },
      copies: ['a\r\nb\r\nc\r\n'],
      disk: 'a\r\nB\r\nC\r\n',
      expected: { before: 'a\r\nb\r\nc\r\n', after: 'a\r\nB\r\nc\r\n' },
    },
  ],
  [
    'other quotes than the tool told, or a formatter at work',
    {
      told: { before: '\tb\n', after: '\t"B"\n' },
      disk: Buffer.from('\t“B”\n').toString('latin1'),
      expected: { before: '\tb\n', after: Buffer.from('\t“B”\n').toString('latin1') },
    },
  ],
  [
    'a missing file that the tool takes for an empty one',
    { told: { before: '', after: 'a\n' }, copies: [null], disk: 'a\n', expected: { before: null, after: 'a\n' } },
  ],
  [
    'a byte-order mark, told or not',
    {
      told: { before: '\ufeffa\n', after: '\ufeffA\n' },
      copies: [],
      disk: '\xef\xbb\xbfA\n',
      expected: { before: '\xef\xbb\xbfa\n', after: '\xef\xbb\xbfA\n' },
    },
  ],
  [
    'UTF-16',
    {
      told: { before: 'é\n', after: 'E\n' },
      disk: utf16('E\r\n'),
      expected: { before: utf16('é\r\n'), after: utf16('E\r\n') },
    },
  ],
  [
    'an exact patch of mixed line ends',
    {
      told: { patch: '@@ -2,2 +2,2 @@\n b\r\n-c\n\\ No newline at end of file\n+C\r\n' },
      disk: 'a\nb\r\nC\r\n',
      expected: { before: 'a\nb\r\nc', after: 'a\nb\r\nC\r\n' },
    },
  ],
  [
    'a patch that has lost the line ends',
    {
      told: { patch },
      disk: 'a\r\nB\r\nc\r\n',
      expected: { before: 'a\r\nb\r\nc\r\n', after: 'a\r\nB\r\nc\r\n' },
    },
  ],
  [
    'a patch, and bytes that the tool has damaged',
    {
      told: { patch: '@@ -1,2 +1,2 @@\n caf\ufffd\n-b\n+B\n' },
      copies: ['caf\xe9\nb\n'],
      disk: 'caf\xef\xbf\xbd\nB\n',
      expected: { before: 'caf\xe9\nb\n', after: 'caf\xef\xbf\xbd\nB\n' },
    },
  ],
  [
    'a patch, and somebody who wrote above it meanwhile',
    { told: { patch }, disk: 'x\na\nB\nc\n', expected: { before: 'x\na\nb\nc\n', after: 'x\na\nB\nc\n' } },
  ],
  [
    'a patch beside which another one was applied',
    { told: { patch }, disk: 'A\nB\nc\n', expected: { before: 'A\nb\nc\n', after: 'A\nB\nc\n' } },
  ],
  [
    'a patch of a new file',
    { told: { patch: '@@ -0,0 +1,1 @@\n+a\n' }, copies: [null], disk: 'a\n', expected: { before: null, after: 'a\n' } },
  ],
  [
    'a patch of a deleted file',
    { told: { patch: '@@ -1,1 +0,0 @@\n-a\n' }, copies: ['a\n'], disk: null, expected: { before: 'a\n', after: null } },
  ],
  [
    'a patch without the indentation that its lines share, and the same lines without any',
    {
      told: { patch: '@@ -1,4 +1,5 @@\n {\n \n-\tb\n+\tB\n+\n }\n' },
      copies: ['\t{\r\n\r\n\t\tb\r\n\t}\r\n{\r\n\r\n\tb\r\n}\r\n'],
      disk: '\t{\r\n\r\n\t\tB\r\n\r\n\t}\r\n{\r\n\r\n\tb\r\n}\r\n',
      expected: {
        before: '\t{\r\n\r\n\t\tb\r\n\t}\r\n{\r\n\r\n\tb\r\n}\r\n',
        after: '\t{\r\n\r\n\t\tB\r\n\r\n\t}\r\n{\r\n\r\n\tb\r\n}\r\n',
      },
    },
  ],
  [
    'such a patch with new lines of blanks alone',
    {
      told: { patch: '@@ -1,2 +1,5 @@\n é\n-b\n+B\n+\n+\t\n+c\n' },
      copies: ['\t\xc3\xa9\n\tb\n'],
      disk: '\t\xc3\xa9\n\tB\n\t\n\t\t\n\tc\n',
      expected: { before: '\t\xc3\xa9\n\tb\n', after: '\t\xc3\xa9\n\tB\n\t\n\t\t\n\tc\n' },
    },
  ],
  [
    'a patch of a file that was indented less since its last edit',
    {
      told: { patch: '@@ -1,2 +1,2 @@\n a\n-  b\n+  B\n' },
      copies: ['a\n  b\n', 'a\n    b\n'],
      disk: 'a\n  B\n',
      expected: { before: 'a\n  b\n', after: 'a\n  B\n' },
    },
  ],
  ['a patch that fits nowhere', { told: { patch }, disk: 'a\nX\nc\n', expected: null }],
  ['a patch that fits in two places', { told: { patch }, disk: 'x\na\nB\nc\na\nB\nc\n', expected: null }],
  [
    'a hunk without its place',
    { told: { patch: '-b\n+B\n c' }, disk: 'a\nB\nc\n', expected: { before: 'a\nb\nc\n', after: 'a\nB\nc\n' } },
  ],
  [
    'only the new text, and a copy',
    { told: { after: 'A\n' }, copies: ['a\n'], disk: 'A\n', expected: { before: 'a\n', after: 'A\n' } },
  ],
  ['only the new text', { told: { after: 'A\n' }, disk: 'A\n', expected: null }],
])('%s', (_, { told, copies = [], disk, expected }) => {
  const found = settleEdit(told, copies.map(bytes), bytes(disk));
  const text = (side: Buffer | null) => side?.toString('latin1') ?? null;
  expect(found && { before: text(found.before), after: text(found.after) }).toEqual(expected);
});
