import { Download } from 'lucide-react';
import { useState } from 'react';
import { apiFetch } from '../../api/request';
import { Button } from '../../kit/button';
import { StatusLine } from '../../kit/settings/status-line';
import { saveResponse } from '../../lib/save-blob';
import { useAction } from '../../lib/use-action';

const FORMATS = ['csv', 'json'] as const;
const FAILED = 'Export failed';

async function download(exportPath: string, format: string): Promise<void> {
  const response = await apiFetch(`${exportPath}?format=${format}`, { fallback: FAILED, failure: 'quiet' });
  await saveResponse(response, `audit.${format}`);
}

/** Saves a whole audit log as a file. `exportPath` lies below the API's base. */
export function AuditExportBar({ exportPath }: { exportPath: string }) {
  const { run, pending, error } = useAction(exportPath, FAILED);
  const [chosen, setChosen] = useState('');
  return (
    <div className="flex flex-wrap items-center gap-2">
      {FORMATS.map((format) => (
        <Button
          key={format}
          size="sm"
          icon={Download}
          disabled={pending}
          busy={pending && chosen === format}
          onClick={() => {
            setChosen(format);
            void run(() => download(exportPath, format));
          }}
        >
          {pending && chosen === format ? 'Exporting…' : format.toUpperCase()}
        </Button>
      ))}
      <StatusLine error={error} />
    </div>
  );
}
