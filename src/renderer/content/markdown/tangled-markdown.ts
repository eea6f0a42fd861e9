const NESTED =
  /^[ \t]*(?:>[ \t]*|(?:[-+*]|\d{1,9}[.)]|\[\^[^\]\n]+\]:)[ \t]+){30}|^[ \t]{100,}(?:[-+*]|\d{1,9}[.)])[ \t]/m;
/** What may begin or end something other than plain words. */
const MARK =
  /[*~`]+|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])|[[\]<\\&@]|www\.|:\/\/|^[ \t]*(?:[-+=>]+|\d{1,9}[.)])|(?<=[-+>.)][ \t])[-+>]/gmu;

const PAIRED = /\*+|_+|~+|[[\]]/g;
const MAX_OPEN = 100;
const SPACE = /\s/;
const WORD = /[\p{L}\p{N}]/u;

/** Whether so many emphases or brackets stand open at once. */
function staysOpen(text: string): boolean {
  const open: Record<string, number> = {};
  let lastOpened = '';
  for (const { 0: mark, index } of text.matchAll(PAIRED)) {
    const kind = mark === ']' ? '[' : mark[0]!;
    const before = text[index - 1] ?? ' ';
    const after = text[index + mark.length] ?? ' ';
    const opens = kind === '[' ? mark === '[' : !SPACE.test(after) && (WORD.test(after) || !WORD.test(before));
    const closes = kind === '[' ? mark === ']' : !SPACE.test(before) && (WORD.test(before) || !WORD.test(after));
    // Between two signs, as after bold code and before a colon, a mark could do either: it closes its like.
    const step = opens !== closes ? (opens ? 1 : -1) : opens && mark === lastOpened ? -1 : 0;
    if (step !== 0) lastOpened = step > 0 ? mark : '';
    open[kind] = Math.max(0, (open[kind] ?? 0) + step);
    if (open[kind]! > MAX_OPEN) return true;
  }
  return false;
}

/** What is still longer after cutting is a single line, or a table within a list or a quote. */
export const MAX_PARSED_LENGTH = 50_000;
/** What is parsed in one go: about half a second at the very worst. */
export const MAX_BLOCK_WEIGHT = 6000;
/** The same for a few rows of a long table, of which the view shows several at once. */
export const MAX_ROWS_WEIGHT = 1200;
export const CHARACTERS_PER_MARK = 100;
/** A mark may send the parser on to the end of its block: in one of this length it counts twice. */
const DOUBLING_LENGTH = 12_000;

const DELIMITER_ROW = /^[\s>|:-]+$/;
const UNDERLINE = /^[\s>]*(?:=+|-+)\s*$/;

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0;

/** A table has all its columns in every row, however short that is written. */
function countLines(source: string) {
  const found = { lines: 0, cells: 0, underlines: 0 };
  let columns = 0;
  for (const line of source.split(/\r\n?|\n/)) {
    if (/^[ \t]*$/.test(line)) columns = 0;
    else if (UNDERLINE.test(line)) found.underlines += 1;
    else if (DELIMITER_ROW.test(line)) columns = Math.max(columns, count(line, /-+/g));
    const pipes = count(line, /\|/g);
    found.cells += Math.max(columns, pipes);
    if (!columns || !pipes) found.lines += 1;
  }
  return found;
}

/**
 * What parsing and drawing a text costs, counted in marks: one for each mark, line and table cell, and for every hundred
 * characters. What the parser reads again and again counts by its square, and what nests deeply is endless.
 */
export function weigh(source: string): number {
  if (source.length > MAX_PARSED_LENGTH || NESTED.test(source) || staysOpen(source)) return Number.POSITIVE_INFINITY;
  const { lines, cells, underlines } = countLines(source);
  const marks = (count(source, MARK) + lines) * (1 + source.length / DOUBLING_LENGTH);
  // The search for addresses starts anew at each sign of an unbroken word.
  const longWords = (source.match(/\S+/g) ?? []).reduce((sum, { length }) => sum + length ** 2, 0) / 50_000;
  return source.length / CHARACTERS_PER_MARK + marks + cells + longWords + underlines ** 2 / 50;
}

/** Text that would keep the parser busy, or be too deep for it. Nobody writes so, except to freeze its readers' windows. */
export const isTangled = (source: string): boolean => weigh(source) > MAX_BLOCK_WEIGHT;
