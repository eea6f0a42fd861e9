import { Paper } from '../../kit/paper';
import { ScrollBox } from '../../kit/scroll-box';
import { TABLE_PREVIEW_MAX_ROWS, type Table } from './parse-delimited-text';

const CELL = 'max-w-70 border-b border-line px-3 py-2 text-left align-top break-words whitespace-pre-wrap';

export function TableView({ headers, rows, truncated, hasMoreColumns }: Table) {
  const cuts = [truncated && `${TABLE_PREVIEW_MAX_ROWS} rows`, hasMoreColumns && `${headers.length} columns`].filter(
    Boolean,
  );
  if (headers.length === 0 && rows.length === 0) {
    return <p className="flex h-full items-center justify-center text-muted">Empty spreadsheet</p>;
  }
  return (
    <ScrollBox className="h-full">
      <Paper>
        <table className="min-w-full border-separate border-spacing-0 text-sm">
          <thead>
            <tr>
              {headers.map((header, column) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a cell is nothing but its place
                <th key={column} className={`${CELL} sticky top-0 bg-page text-xs font-medium text-muted`}>
                  {header || `Column ${column + 1}`}
                </th>
              ))}
            </tr>
          </thead>
          <tbody className="text-ink">
            {rows.map((cells, row) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a row is nothing but its place
              <tr key={row} className="hover:bg-control/50">
                {headers.map((_, column) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: a cell is nothing but its place
                  <td key={column} className={CELL}>
                    {cells[column] ?? ''}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
        {cuts.length > 0 && (
          <p className="px-3 py-2.5 text-sm text-muted">
            Showing first {cuts.join(' and ')} — download for the full file.
          </p>
        )}
      </Paper>
    </ScrollBox>
  );
}
