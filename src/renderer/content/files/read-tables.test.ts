import { utils, write } from '@e965/xlsx';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { parseDelimitedText } from './parse-delimited-text';
import { readWorkbook } from './read-workbook';

test.each([
  ['quoted cells', 'a,b\n"x, ""y""\nz",2\n', ',', ['a', 'b'], [['x, "y"\nz', '2']]],
  ['tabs and a byte order mark', '\uFEFFa\tb\r\n1,5\t2\r\n\r\n', '\t', ['a', 'b'], [['1,5', '2']]],
  ['mixed line ends', 'a\r\n1\n2\r3\r\n', ',', ['a'], [['1'], ['2'], ['3']]],
  [
    'words after a quote',
    'a,b\n"Hi" she said,5" disk\n"x",2',
    ',',
    ['a', 'b'],
    [
      ['Hi she said', '5" disk'],
      ['x', '2'],
    ],
  ],
  ['an empty text', '\n', ',', [], []],
  ['a quote that never ends', 'a\n"b\nc', ',', ['a'], [['b\nc']]],
])('%s', (_, text, delimiter, headers, rows) => {
  expect(parseDelimitedText(text, delimiter)).toEqual({ headers, rows, truncated: false });
});

test('the first 500 rows below the header are read, and the first 40 columns', () => {
  const csv = (rows: number) => `${'c,'.repeat(50)}\n${'1\n'.repeat(rows)}`;
  expect(parseDelimitedText(csv(500), ',')).toMatchObject({ truncated: false });
  const { headers, rows, truncated, hasMoreColumns } = parseDelimitedText(csv(501), ',');
  expect([headers.length, rows.length, truncated, hasMoreColumns]).toEqual([40, 500, true, true]);
  // A line break inside a cell ends no row.
  const broken = parseDelimitedText('"a\r\nb",c\r\n'.repeat(900), ',');
  expect([broken.rows.length, broken.rows.at(-1), broken.truncated]).toEqual([500, ['a\nb', 'c'], true]);
});

test('a workbook is read as it shows itself, as wide as its widest row', () => {
  const book = utils.book_new();
  const first = utils.aoa_to_sheet([['Report'], ['a', null, 0.5], []]);
  first.C2!.z = '0%';
  utils.book_append_sheet(book, first, 'One');
  utils.book_append_sheet(book, utils.aoa_to_sheet(Array.from({ length: 600 }, (_, i) => [i])), 'Two');
  const [one, two] = readWorkbook(write(book, { type: 'array', bookType: 'xlsx' }));
  expect(one).toEqual({ name: 'One', headers: ['Report', '', ''], rows: [['a', '', '50%']], truncated: false });
  expect([two!.headers, two!.rows.length, two!.truncated]).toEqual([['0'], 500, true]);
});

test('a sheet that is larger or smaller than it says', () => {
  const book = utils.book_new();
  utils.book_append_sheet(book, utils.aoa_to_sheet([['x', 'y'], [1]]), 'One');
  const files = unzipSync(new Uint8Array(write(book, { type: 'array', bookType: 'xlsx' })));
  const path = 'xl/worksheets/sheet1.xml';
  const change = (from: string, to: string) => {
    const sheet = strToU8(strFromU8(files[path]!).replace(from, to));
    return readWorkbook(zipSync({ ...files, [path]: sheet }).slice().buffer)[0]!;
  };
  expect(change('ref="A1:B2"', 'ref="A1"').headers).toEqual(['x', 'y']);
  const far = change('</sheetData>', '<row r="3"><c r="XFD3"><v>1</v></c></row></sheetData>');
  expect([far.headers.length, far.truncated, far.hasMoreColumns]).toEqual([200, false, true]);
});
