import { utils, write } from '@e965/xlsx';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { decodeText } from '../../../common/decode-text';
import { parseDelimitedText, separatorOf } from './parse-delimited-text';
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

test.each([
  ['Europe’s', 'Name;Betrag\r\n"Müller; Sohn";1.234,50\r\n', ['Name', 'Betrag'], ['Müller; Sohn', '1.234,50']],
  ['a semicolon in a quoted name', '"a;b;c",d\n1,2', ['a;b;c', 'd'], ['1', '2']],
  ['semicolons in sentences', 'name,note\nAnn,"yes; no"\nBob,a; b', ['name', 'note'], ['Ann', 'yes; no']],
  ['tabs', 'a\tb\n1,5\t2;3', ['a', 'b'], ['1,5', '2;3']],
  ['one column of prices', 'Betrag\n1,50\n2,50', ['Betrag'], ['1,50']],
  ['a first line that tells it', 'sep=;\r\nName;Preis, netto\r\nA;1,50', ['Name', 'Preis, netto'], ['A', '1,50']],
  ['a sign that patterns read otherwise', 'sep=^\nName^Note\n"A"^"b^c"', ['Name', 'Note'], ['A', 'b^c']],
  ['one column of sentences', 'Comment\nHello, world\nNo, thanks\nFine', ['Comment'], ['Hello, world']],
  ['blank lines above the names', '\n\nName;Betrag\nA;1,5', ['Name', 'Betrag'], ['A', '1,5']],
  [
    'a bank’s lines above the names',
    `"Konto";"DE12"\n"Tag";"Name";"Betrag"\n${'"30.01.26";"B, C";"1,50"\n'.repeat(3)}`,
    ['Konto', 'DE12', ''],
    ['Tag', 'Name', 'Betrag'],
  ],
  ['a title above the names', 'Bericht, Januar\nName;Betrag\nA;1,5', ['Bericht, Januar', ''], ['Name', 'Betrag']],
])('the separator is told from the first rows: %s', (_, text, headers, first) => {
  const table = parseDelimitedText(text, separatorOf(text));
  expect([table.headers, table.rows[0]]).toEqual([headers, first]);
});

test.each([
  ['UTF-8', Buffer.from('\uFEFFMüller'), 'Müller'],
  ['Windows', Buffer.from('Müller', 'latin1'), 'Müller'],
  ['Windows, with signs of its own', Buffer.from([0x35, 0x20, 0x80, 0x96]), '5 €–'],
  ['UTF-16', Buffer.from('\uFEFFMüller', 'utf16le'), 'Müller'],
  ['UTF-16, the other way round', Buffer.from('\uFEFFMüller', 'utf16le').swap16(), 'Müller'],
  ['UTF-8 that tells of broken letters', Buffer.from('M\uFFFDller'), 'M\uFFFDller'],
  [
    'what a report names',
    Buffer.concat([Buffer.from('<meta charset="windows-1251">'), Buffer.from([0xce, 0xf2, 0xf7, 0xb8, 0xf2])]),
    '<meta charset="windows-1251">Отчёт',
  ],
  ['UTF-8 with one letter cut in half', Buffer.from('Müller, Jörg, K\u00e4').subarray(0, -1), 'Müller, Jörg, K\uFFFD'],
])('a text in %s', (_, bytes, text) => {
  expect(decodeText(bytes)).toBe(text);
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

test.each([
  ['DD.MM.YYYY', '31.01.2026'],
  ['DD.MM.YYYY HH:MM', '31.01.2026 18:30'],
  ['YYYY-MM-DDTHH:MM', '2026-01-31T18:30'],
  ['d\\.m\\.yy', '31.1.26'],
  ['yyyy-mm-dd', '2026-01-31'],
  ['0.0 %', '12.5 %', 0.125],
  ['#,##0.00 USD', '1,234.50 USD', 1234.5],
  ['0 Std.;-0 Std.', '-8 Std.', -8],
])('a cell that a script formatted as %s', (format, shown, value = 46053 + 18.5 / 24) => {
  const sheet = utils.aoa_to_sheet([['Cell'], [value]]);
  sheet.A2!.z = format;
  const book = utils.book_new();
  utils.book_append_sheet(book, sheet, 'One');
  expect(readWorkbook(write(book, { type: 'array', bookType: 'xlsx' }))[0]!.rows).toEqual([[shown]]);
});

test('a sheet that is larger or smaller than it says, with formulas that nobody worked out', () => {
  const book = utils.book_new();
  utils.book_append_sheet(book, utils.aoa_to_sheet([['x', 'y'], [1]]), 'One');
  const files = unzipSync(new Uint8Array(write(book, { type: 'array', bookType: 'xlsx' })));
  const path = 'xl/worksheets/sheet1.xml';
  const change = (from: string, to: string) => {
    const sheet = strToU8(strFromU8(files[path]!).replace(from, to));
    return readWorkbook(zipSync({ ...files, [path]: sheet }).slice().buffer)[0]!;
  };
  expect(change('ref="A1:B2"', 'ref="A1"').headers).toEqual(['x', 'y']);
  const unsolved = '<row r="3"><c r="A3"><f>SUM(A2:A2)</f><v/></c><c r="B3" t="e"><v>#DIV/0!</v></c></row>';
  expect(change('</sheetData>', `${unsolved}</sheetData>`).rows[1]).toEqual(['=SUM(A2:A2)', '#DIV/0!']);
  const far = change('</sheetData>', '<row r="3"><c r="XFD3"><v>1</v></c></row></sheetData>');
  expect([far.headers.length, far.truncated, far.hasMoreColumns]).toEqual([200, false, true]);
});
