import { useState } from 'react';
import { Tabs } from '../../kit/tabs';
import { workerQuestions } from '../../lib/ask-worker';
import { useOfBlob } from '../../lib/use-of-blob';
import type { Sheet } from './read-workbook';
import { TableView } from './table-view';

const askWorkbookWorker = workerQuestions<ArrayBuffer, Sheet[]>(
  () => new Worker(new URL('./workbook.worker.ts', import.meta.url), { type: 'module' }),
  30_000,
);
const readSheets = async (blob: Blob) => askWorkbookWorker(await blob.arrayBuffer());

/** A workbook, one tab for each of its sheets. */
export function SpreadsheetView({ blob }: { blob: Blob }) {
  const { data: sheets, error } = useOfBlob(blob, readSheets, 'Failed to parse spreadsheet');
  const [chosen, setChosen] = useState({ blob, sheet: 0 });
  if (error)
    return <p className="flex h-full items-center justify-center px-6 text-center text-danger-text">{error}</p>;
  if (!sheets) return <p className="animate-late p-4 text-muted">Loading spreadsheet…</p>;
  const active = chosen.blob === blob ? chosen.sheet : 0;
  return (
    <div className="flex h-full flex-col">
      {sheets.length > 1 && (
        <Tabs
          label="Sheets"
          tabs={sheets.map(({ name }, i) => ({ id: String(i), label: name }))}
          active={String(active)}
          onChange={(id) => setChosen({ blob, sheet: Number(id) })}
        />
      )}
      <div className="min-h-0 flex-1">
        <TableView {...(sheets[active] ?? { headers: [], rows: [], truncated: false })} />
      </div>
    </div>
  );
}
