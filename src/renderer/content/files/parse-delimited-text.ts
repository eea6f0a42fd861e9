import Papa from 'papaparse';

export interface Table {
  headers: string[];
  rows: string[][];
  /** There are more rows than these. */
  truncated: boolean;
}

export const TABLE_PREVIEW_MAX_ROWS = 500;
const TABLE_PREVIEW_MAX_COLS = 40;

/** The first rows of a CSV or TSV text, by the usual rules: a quoted cell may hold delimiters and line breaks. */
export function parseDelimitedText(text: string, delimiter: string): Table {
  const { data } = Papa.parse<string[]>(text, { delimiter, preview: TABLE_PREVIEW_MAX_ROWS + 2 });
  while (data.at(-1)?.every((cell) => cell === '')) data.pop();
  const [headers = [], ...rows] = data.map((cells) => cells.slice(0, TABLE_PREVIEW_MAX_COLS));
  return {
    headers,
    rows: rows.slice(0, TABLE_PREVIEW_MAX_ROWS),
    truncated: rows.length > TABLE_PREVIEW_MAX_ROWS,
  };
}
