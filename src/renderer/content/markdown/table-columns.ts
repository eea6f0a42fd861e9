import { cellsOf, type LongTable, type TableRows } from './long-tables';
import { plainText } from './plain-words';

/** The words of each cell, near enough to what is drawn. */
export const rowsOf = ({ source }: Pick<TableRows, 'source'>): string[][] =>
  source.split('\n').map((row) => cellsOf(row).map((cell) => plainText(cell.trim().replaceAll('\\|', '|'))));

/** In characters. A column is at least so wide, or as its longest word; longer cells than the widest wrap. */
const NARROWEST = 3;
const LONGEST_WORD = 30;
const WIDEST = 90;
/** So many groups of rows decide, whatever is drawn of them. */
const MEASURED = 200;
const MAX_LENGTH = 4000;

/** What a column asks for: the width of its longest word, and that of its longest cell. */
interface Width {
  word: number;
  cell: number;
}
const widths = new WeakMap<TableRows, Width[]>();

/** Chinese, Japanese and Korean signs are twice as wide as a letter, and a line may end after each. */
const WIDE = /[\u1100-\u11ff\u2e80-\ua4cf\uac00-\ud7af\uf900-\ufaff\uff00-\uff60]/;
const WIDE_WORDS = new RegExp(`${WIDE.source}{1,4}`, 'g');

function widthOf(cell: string): Width {
  let words = (cell.includes('](') ? cell.replace(/\]\([^()]*\)/g, '') : cell).trim();
  if (WIDE.test(words)) words = words.replace(WIDE_WORDS, (signs) => `${signs}${signs} `).trim();
  const length = Math.min(words.length, WIDEST);
  let word = NARROWEST;
  for (let start = 0; start < length; ) {
    const end = words.indexOf(' ', start);
    const next = end < 0 || end > length ? length : end;
    word = Math.max(word, next - start);
    start = next + 1;
  }
  return { word: Math.min(word, LONGEST_WORD), cell: Math.max(length, NARROWEST) };
}

function widen(widest: Width[], others: Width[]): void {
  for (const [i, { word, cell }] of others.entries()) {
    const known = widest[i];
    if (!known) widest[i] = { word, cell };
    else {
      known.word = Math.max(known.word, word);
      known.cell = Math.max(known.cell, cell);
    }
  }
}

function measure(rows: TableRows): Width[] {
  const known = widths.get(rows);
  if (known) return known;
  const found: Width[] = [];
  for (const row of rows.source.slice(0, MAX_LENGTH).split('\n')) widen(found, cellsOf(row).map(widthOf));
  widths.set(rows, found);
  return found;
}

/** In the size of the text: a character, and the space around a cell's words with the border of a piece of code. */
const CHARACTER = 0.56;
const PADDING = 2.6;

/**
 * The widths of the columns and the least one of the table, for the style sheet, which knows how much room there is. As
 * browsers do it, each column has its longest word, and the more its cells would like, the more it gets of the rest.
 */
export function columnsOf({ head, columns, rows }: LongTable): { widths: string[]; least: string } {
  const found = cellsOf(head.slice(0, head.indexOf('\n'))).map(widthOf);
  for (const each of rows.slice(0, MEASURED)) widen(found, measure(each));
  const asked = found
    .slice(0, columns)
    .map(({ word, cell }) => ({ least: word * CHARACTER + PADDING, more: cell - word + 1 }));
  const least = asked.reduce((sum, each) => sum + each.least, 0).toFixed(2);
  const more = asked.reduce((sum, each) => sum + each.more, 0);
  return {
    widths: asked.map((each) => {
      const own = `${each.least.toFixed(2)}em`;
      return `max(${own}, ${own} + (100cqw - ${least}em) * ${(each.more / more).toFixed(4)})`;
    }),
    least: `${least}em`,
  };
}
