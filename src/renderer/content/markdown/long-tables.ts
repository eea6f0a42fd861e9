/** Some rows of a long table, which are parsed together. */
export interface TableRows {
  /** Its place among the others. */
  key: string;
  start: number;
  source: string;
  count: number;
}

export interface LongTable {
  /** The line with the columns' names and the one below it. */
  head: string;
  columns: number;
  rows: TableRows[];
}

export const textOfTable = ({ head, rows }: LongTable): string =>
  [head, ...rows.map(({ source }) => source)].join('\n');

/** A shorter table is drawn whole, with columns as wide as their cells ask for. */
const SHORT = 30;
/** A row has all columns, however short it is written: many more are no table that anybody reads. */
const MAX_COLUMNS = 100;
/** What is parsed in one go: so many rows, cells or characters. */
const MAX_ROWS = 5;
const MAX_CELLS = 100;
const MAX_LENGTH = 1500;

const DELIMITERS = /^ {0,3}[|:-][|: \t-]*\r?$/;
const DELIMITER = /^:?-+:?$/;
/** What begins another block, and so ends a table. Any other line is a row, with or without a "|". */
const NO_ROW =
  /^ {0,3}(?:>|#{1,6}(?:\s|$)|[-+*](?:\s|$)|\d{1,9}[.)](?:\s|$)|`{3}|~{3}|<(?:!|[^|]*$)|\[\^[^\]\s]+\]:|(?:-{3,}|\*{3,}|_{3,})\s*$)|^(?: {4}| {0,3}\t)/;

const endOfLine = (content: string, at: number): number => {
  const end = content.indexOf('\n', at);
  return end < 0 ? content.length : end;
};

/** The cells of a row as they are written, with the backslash before a "|" that belongs to its cell. */
export function cellsOf(row: string): string[] {
  const line = row.trim();
  const cells: string[] = [];
  let start = line.startsWith('|') ? 1 : 0;
  for (let at = line.indexOf('|', start); at >= 0; at = line.indexOf('|', at + 1)) {
    if (line[at - 1] === '\\') continue;
    cells.push(line.slice(start, at));
    start = at + 1;
  }
  if (start < line.length || cells.length === 0) cells.push(line.slice(start));
  return cells;
}

/** The number of columns of the table that begins here; 0 when none does. */
function columnsAt(content: string, start: number): number {
  const end = endOfLine(content, start);
  const delimiters = content.slice(end + 1, endOfLine(content, end + 1));
  // Most texts end here.
  if (!delimiters.includes('|') || delimiters.length > 100 * MAX_COLUMNS || !DELIMITERS.test(delimiters)) return 0;
  const names = content.slice(start, end);
  if (NO_ROW.test(names)) return 0;
  const columns = cellsOf(delimiters);
  const isTable = columns.every((each) => DELIMITER.test(each.trim())) && cellsOf(names).length === columns.length;
  return isTable ? columns.length : 0;
}

export const isTableHead = (content: string, start: number): boolean => columnsAt(content, start) > 0;

/**
 * The table that begins here, cut between its rows; null when it is short. One that has grown since is only cut anew at
 * its end.
 */
export function cutLongTable(
  content: string,
  start: number,
  held?: LongTable,
): { table: LongTable; end: number } | null {
  const columns = columnsAt(content, start);
  if (columns > MAX_COLUMNS) return null;
  const headEnd = endOfLine(content, endOfLine(content, start) + 1);
  const rows = held ? held.rows.slice(0, -1) : [];
  const most = Math.max(1, Math.min(MAX_ROWS, Math.floor(MAX_CELLS / columns)));
  let at = held?.rows.at(-1)?.start ?? headEnd + 1;
  let [first, count] = [at, 0];
  const cut = () => {
    if (count > 0) rows.push({ key: String(rows.length), start: first, source: content.slice(first, at - 1), count });
    [first, count] = [at, 0];
  };
  while (at < content.length) {
    const end = endOfLine(content, at);
    // Nearly every row begins so; the others cost a closer look.
    if (content[at] !== '|') {
      const line = content.slice(at, end);
      if (!line.trim() || NO_ROW.test(line)) break;
    }
    if (count === most || (count > 0 && end - first > MAX_LENGTH)) cut();
    count += 1;
    at = end + 1;
  }
  cut();
  const isLong = rows.reduce((sum, { count }) => sum + count, 0) > SHORT;
  return isLong ? { table: { head: content.slice(start, headEnd), columns, rows }, end: at } : null;
}

/** The sign of a quote and the blanks of an item's lines. */
const INDENT = /^[ \t>]*/;

/**
 * Takes the rows out of long tables that stand in lists and quotes, whose text can't be cut. Answers what is left with
 * these tables, by the lines on which their heads stand then; null when there are none.
 */
export function liftTables(source: string): { source: string; tables: Map<number, LongTable> } | null {
  const lines = source.split('\n');
  const left: string[] = [];
  const tables = new Map<number, LongTable>();
  for (let at = 0; at < lines.length; at++) {
    left.push(lines[at]!);
    const delimiters = lines[at + 1];
    if (!delimiters?.includes('|') || !DELIMITERS.test(delimiters.replace(INDENT, ''))) continue;
    const indent = INDENT.exec(delimiters)![0];
    let end = at + 2;
    while (lines[end]?.startsWith(indent)) end++;
    const cut = cutTable(lines.slice(at, end).map((line) => line.slice(indent.length)));
    if (!cut) continue;
    tables.set(left.length, cut.table);
    left.push(delimiters);
    at += 1 + cut.rows;
  }
  return tables.size > 0 ? { source: left.join('\n'), tables } : null;
}

function cutTable(lines: string[]): { table: LongTable; rows: number } | null {
  const content = lines.join('\n');
  const cut = isTableHead(content, 0) ? cutLongTable(content, 0) : null;
  return cut && { table: cut.table, rows: cut.table.rows.reduce((sum, { count }) => sum + count, 0) };
}
