import { read, utils } from '@e965/xlsx';
import { TABLE_PREVIEW_MAX_ROWS, type Table } from './parse-delimited-text';

export interface Sheet extends Table {
  name: string;
}

/** Far more than anybody reads here; a sheet that claims its last possible column would freeze the window. */
const MAX_COLUMNS = 200;

/** The first rows of each sheet, as the workbook shows them. Runs beside the page. */
export function readWorkbook(bytes: ArrayBuffer): Sheet[] {
  const book = read(bytes, { cellDates: true, dense: true, nodim: true, sheetRows: TABLE_PREVIEW_MAX_ROWS + 2 });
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
