import { type CellObject, read, SSF, utils, type WorkBook } from '@e965/xlsx';
import { TABLE_PREVIEW_MAX_ROWS, type Table } from './parse-delimited-text';

export interface Sheet extends Table {
  name: string;
}

/** Far more than anybody reads here; a sheet that claims its last possible column would freeze the window. */
const MAX_COLUMNS = 200;

/** What a format says in so many words, and the brackets that hold a colour, a currency or a condition. */
const LITERAL = String.raw`"[^"]*"|\\.|[_*].|\[[^\]]*\]`;
/** The signs that mean something in each kind of format. All others are only themselves. */
const DATE_PARTS = new RegExp(String.raw`${LITERAL}|am\/pm|a\/p|general|\.0+|[ymdhse\d#?@,;:/()+\s$-]|(.)`, 'giu');
const NUMBER_PARTS = new RegExp(String.raw`${LITERAL}|general|e[+-]|\.(?=[\d#?])|[\d#?@,;:/()+\s$-]|(.)`, 'giu');

/**
 * Scripts write "DD.MM.YYYY", "0.0 %" and "0.00 USD" without escaping what stands for itself. Spreadsheets forgive that;
 * the reader gives up, or takes letters beside a number for parts of a date.
 */
function formatForgivingly(cell: CellObject, date1904?: boolean): void {
  const format = String(cell.z);
  const signs = format.replace(new RegExp(LITERAL, 'g'), '').replace(/s\.0+/gi, '');
  const isNumber = /[0#?]/.test(signs);
  if (cell.w !== undefined && !(isNumber && /[ymdhs]/i.test(signs))) return;
  const escaped = format.replace(isNumber ? NUMBER_PARTS : DATE_PARTS, (part, sign) => (sign ? `\\${sign}` : part));
  const percents = isNumber ? signs.split(';')[0]!.split('%').length - 1 : 0;
  try {
    cell.w = SSF.format(escaped, (cell.v as number) * 100 ** percents, { date1904 });
  } catch {
    // The number itself is shown.
  }
}

/** Puts into the cells what their sheet shows and the reader leaves out. */
function completeCells(book: WorkBook): void {
  const date1904 = book.Workbook?.WBProps?.date1904;
  for (const cell of Object.values(book.Sheets).flatMap((sheet) => ((sheet['!data'] ?? []) as CellObject[][]).flat())) {
    if (cell?.t === 'n') formatForgivingly(cell, date1904);
    else if (cell?.t === 'e') Object.assign(cell, { t: 's', v: cell.w });
    // Scripts write formulas without their results, which only a spreadsheet works out.
    else if (cell?.t === 'z' && cell.f) Object.assign(cell, { t: 's', v: `=${cell.f}` });
  }
}

/** The first rows of each sheet, as the workbook shows them. Runs beside the page. */
export function readWorkbook(bytes: ArrayBuffer): Sheet[] {
  const sheetRows = TABLE_PREVIEW_MAX_ROWS + 2;
  const book = read(bytes, { cellNF: true, dense: true, nodim: true, sheetStubs: true, sheetRows });
  completeCells(book);
  return book.SheetNames.map((name) => {
    const all = utils.sheet_to_json<(string | undefined)[]>(book.Sheets[name]!, { header: 1, raw: false });
    while (all.at(-1)?.length === 0) all.pop();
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
