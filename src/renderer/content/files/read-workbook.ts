import { type CellObject, read, SSF, utils, type WorkBook } from '@e965/xlsx';
import { TABLE_PREVIEW_MAX_ROWS, type Table } from './parse-delimited-text';

export interface Sheet extends Table {
  name: string;
}

/** Far more than anybody reads here; a sheet that claims its last possible column would freeze the window. */
const MAX_COLUMNS = 200;

/** What a number or date format is made of, and the signs that are only themselves. */
const FORMAT_PARTS = /"[^"]*"|\\.|[_*].|\[[^\]]*\]|am\/pm|a\/p|general|\.0+|[ymdhse\d#?@,;:/()%+\s$-]|(.)/giu;

/** Scripts write "DD.MM.YYYY" without escaping the dots, which spreadsheets forgive and the reader doesn't. */
function formatForgivingly(book: WorkBook): void {
  const date1904 = book.Workbook?.WBProps?.date1904;
  for (const cell of Object.values(book.Sheets).flatMap((sheet) => ((sheet['!data'] ?? []) as CellObject[][]).flat())) {
    if (cell?.t !== 'n' || cell.w !== undefined || typeof cell.z !== 'string') continue;
    const format = cell.z.replace(FORMAT_PARTS, (part, sign?: string) => (sign ? `\\${sign}` : part));
    try {
      cell.w = SSF.format(format, cell.v, { date1904 });
    } catch {
      // The number itself is shown.
    }
  }
}

/** The first rows of each sheet, as the workbook shows them. Runs beside the page. */
export function readWorkbook(bytes: ArrayBuffer): Sheet[] {
  const book = read(bytes, { cellNF: true, dense: true, nodim: true, sheetRows: TABLE_PREVIEW_MAX_ROWS + 2 });
  formatForgivingly(book);
  return book.SheetNames.map((name) => {
    const all = utils.sheet_to_json<(string | undefined)[]>(book.Sheets[name]!, { header: 1, raw: false });
    const lines = all.slice(0, TABLE_PREVIEW_MAX_ROWS + 1);
    const width = Math.max(0, ...lines.map((cells) => cells.length));
    const [headers = [], ...rows] = lines.map((cells) =>
      Array.from({ length: Math.min(width, MAX_COLUMNS) }, (_, i) => String(cells[i] ?? '')),
    );
    return {
      name,
      headers,
      rows,
      truncated: all.length > lines.length,
      ...(width > MAX_COLUMNS && { hasMoreColumns: true }),
    };
  });
}
