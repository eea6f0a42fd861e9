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

/** The parser takes one kind of line end, and reads on past a closing quote that doesn't end its cell. */
function regular(text: string, delimiter: string): string {
  const quotedCell = new RegExp(`(?<=^|[${delimiter}\\n\\uFEFF])"([^"]*(?:""[^"]*)*)"([^${delimiter}\\n]*)`, 'g');
  return text
    .replace(/\r\n?/g, '\n')
    .replace(quotedCell, (_, quoted: string, rest: string) => `"${quoted}${rest.replaceAll('"', '""')}"`);
}

/** The first rows of a CSV or TSV text, by the usual rules: a quoted cell may hold delimiters and line breaks. */
export function parseDelimitedText(text: string, delimiter: string): Table {
  const { data } = Papa.parse<string[]>(regular(text, delimiter), {
    delimiter,
    newline: '\n',
    preview: TABLE_PREVIEW_MAX_ROWS + 2,
  });
  while (data.at(-1)?.every((cell) => cell === '')) data.pop();
  const [headers = [], ...rows] = data.map((cells) => cells.slice(0, TABLE_PREVIEW_MAX_COLS));
  return {
    headers,
    rows: rows.slice(0, TABLE_PREVIEW_MAX_ROWS),
    truncated: rows.length > TABLE_PREVIEW_MAX_ROWS,
  };
}
