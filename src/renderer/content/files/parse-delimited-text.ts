import Papa from 'papaparse';

export interface Table {
  headers: string[];
  rows: string[][];
  /** There are more rows than these. */
  truncated: boolean;
  hasMoreColumns?: true;
}

export const TABLE_PREVIEW_MAX_ROWS = 500;
const TABLE_PREVIEW_MAX_COLS = 40;

/** The header, the rows that are shown, and one that tells whether more follow. */
const ROWS_READ = TABLE_PREVIEW_MAX_ROWS + 2;

/**
 * The rows that are read, as the parser needs them: it takes one kind of line end, and reads on past a closing quote that
 * doesn't end its cell.
 */
function regularStart(text: string, delimiter: string): string {
  const sign = delimiter.replace(/[\\\]^-]/, '\\$&');
  const quotedCell = `(?<=^|[${sign}\\r\\n\\uFEFF])"([^"]*(?:""[^"]*)*)"([^${sign}\\r\\n]*)`;
  let end = text.length;
  let rows = 0;
  for (const { 1: quoted, index } of text.matchAll(new RegExp(`${quotedCell}|\\r\\n?|\\n`, 'g'))) {
    if (quoted !== undefined || ++rows < ROWS_READ) continue;
    end = index;
    break;
  }
  return text
    .slice(0, end)
    .replace(/\r\n?/g, '\n')
    .replace(
      new RegExp(quotedCell, 'g'),
      (_, quoted: string, rest: string) => `"${quoted}${rest.replaceAll('"', '""')}"`,
    );
}

/** The likelier one first: commas also stand within numbers and sentences. */
const SEPARATORS = ['\t', ';', ','];
/** For a single column, whose cells may hold any of them. */
const NONE = '\x1f';
const LOOKED_AT = 100_000;
const ROWS_LOOKED_AT = 20;
const QUOTED_CELL = /(?<=^|[,;\t\r\n\uFEFF])"[^"]*(?:""[^"]*)*"/g;

/** By this first line some programs tell a spreadsheet what separates the cells. */
const SEPARATOR_LINE = /^\uFEFF?"?sep=([^\r\n])"?(?:\r\n?|\n|$)/i;

/** What separates the cells of a CSV text: in much of Europe, where numbers have a comma, it is a semicolon. */
export function separatorOf(text: string): string {
  const told = SEPARATOR_LINE.exec(text)?.[1];
  if (told) return told;
  const rows = text
    .slice(0, LOOKED_AT)
    .replace(QUOTED_CELL, '')
    .split(/[\r\n]+/)
    .filter(Boolean)
    .slice(0, ROWS_LOOKED_AT);
  const isNamedApart = rows[0]?.includes(',');
  let [best, most] = [NONE, 0];
  for (const separator of SEPARATORS) {
    // A list of prices has commas in its numbers alone, and one of sentences only before a blank.
    if (separator === ',' && !isNamedApart && !/\D,\S|,[^\s\d]/.test(rows.join('\n'))) continue;
    const alike = new Map<number, number>();
    for (const row of rows) {
      const columns = row.split(separator).length;
      if (columns > 1) alike.set(columns, (alike.get(columns) ?? 0) + 1);
    }
    const rowsAlike = Math.max(0, ...alike.values());
    // Single sentences of a column have commas too.
    if (separator === ',' && !isNamedApart && rowsAlike < rows.length / 2) continue;
    if (rowsAlike > most) [best, most] = [separator, rowsAlike];
  }
  return best;
}

/** How many of a row's cells say something, with the empty ones between them. */
const widthOf = (cells: string[]) => cells.findLastIndex((cell) => cell !== '') + 1;

/** Whether the first row names no columns: it is a title, or one of the lines that banks put above their lists. */
function isAboveTheNames(first: string[], rows: string[][]): boolean {
  if (first.length === 1) return true;
  const wider = rows.filter((cells) => widthOf(cells) > first.length).length;
  return wider > 2 && wider > rows.length / 2;
}

/** The first rows of a CSV or TSV text, by the usual rules: a quoted cell may hold delimiters and line breaks. */
export function parseDelimitedText(text: string, delimiter: string): Table {
  const { data } = Papa.parse<string[]>(regularStart(text.replace(SEPARATOR_LINE, ''), delimiter), {
    delimiter,
    newline: '\n',
  });
  while (data[0]?.length === 1 && data[0][0] === '') data.shift();
  while (data.at(-1)?.every((cell) => cell === '')) data.pop();
  const [headers = [], ...rows] = data.map((cells) => cells.slice(0, TABLE_PREVIEW_MAX_COLS));
  const widest = isAboveTheNames(headers, rows) ? Math.max(0, ...rows.map(widthOf)) : 0;
  while (headers.length < widest) headers.push('');
  return {
    headers,
    rows: rows.slice(0, TABLE_PREVIEW_MAX_ROWS),
    truncated: rows.length > TABLE_PREVIEW_MAX_ROWS,
    ...(headers.length === TABLE_PREVIEW_MAX_COLS &&
      data.some((cells) => widthOf(cells) > TABLE_PREVIEW_MAX_COLS) && { hasMoreColumns: true }),
  };
}
