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
  const quotedCell = `(?<=^|[${delimiter}\\r\\n\\uFEFF])"([^"]*(?:""[^"]*)*)"([^${delimiter}\\r\\n]*)`;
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

/** The first rows of a CSV or TSV text, by the usual rules: a quoted cell may hold delimiters and line breaks. */
export function parseDelimitedText(text: string, delimiter: string): Table {
  const { data } = Papa.parse<string[]>(regularStart(text, delimiter), { delimiter, newline: '\n' });
  while (data.at(-1)?.every((cell) => cell === '')) data.pop();
  const [headers = [], ...rows] = data.map((cells) => cells.slice(0, TABLE_PREVIEW_MAX_COLS));
  return {
    headers,
    rows: rows.slice(0, TABLE_PREVIEW_MAX_ROWS),
    truncated: rows.length > TABLE_PREVIEW_MAX_ROWS,
    ...((data[0]?.length ?? 0) > TABLE_PREVIEW_MAX_COLS && { hasMoreColumns: true }),
  };
}
