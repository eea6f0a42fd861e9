import { Download } from 'lucide-react';
import { apiFetch } from '../../api/request';
import { Button } from '../../kit/button';
import { StatusLine } from '../../kit/settings/status-line';
import { saveResponse } from '../../lib/save-blob';
import { useActions } from '../../lib/use-action';

const FORMATS = ['csv', 'json'] as const;
const FAILED = 'Export failed';

async function download(exportPath: string, format: string): Promise<void> {
  const response = await apiFetch(`${exportPath}?format=${format}`, { fallback: FAILED, failure: 'quiet' });
  await saveResponse(response, `audit.${format}`);
}

/** Saves a whole audit log as a file. `exportPath` lies below the API's base. */
export function AuditExportBar({ exportPath }: { exportPath: string }) {
  const { run, pending, error } = useActions(exportPath);
  return (
    <div className="flex flex-wrap items-center gap-2">
      {FORMATS.map((format) => (
        <Button
          key={format}
          size="sm"
          icon={Download}
          disabled={pending.length > 0}
          busy={pending.includes(format)}
          onClick={() => run(format, FAILED, () => download(exportPath, format))}
        >
          {pending.includes(format) ? 'Exporting…' : format.toUpperCase()}
        </Button>
      ))}
      <StatusLine error={error} />
    </div>
  );
}
