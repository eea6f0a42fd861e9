import { ArrowUpRight, Download } from 'lucide-react';
import { platformConfig, WEB_URL } from '../../../api/platform';
import { Button } from '../../../kit/button';
import { MachineAvatar } from '../../../widgets/machines/machine-avatar';
import { InlineCode } from './copyable-code';

const openPage = (path: string) => platformConfig.openExternal(WEB_URL + path);

export function AppStep() {
  return (
    <>
      <div className="flex items-center gap-3 rounded-lg border border-line bg-page p-4">
        <MachineAvatar seed="app-laptop" os="darwin" size={52} />
        <div className="min-w-0 flex-1">
          <p className="font-medium">Nuvra for Mac</p>
          <p className="text-sm text-muted">
            Sign in, keep “Run agents on this computer” on, and it shows up here in seconds.
          </p>
        </div>
        <Button variant="primary" icon={Download} onClick={() => openPage('/download')}>
          Download
        </Button>
      </div>
      <p className="text-sm text-muted">
        On Linux or Windows, or without the app? Pair the CLI from{' '}
        <button
          type="button"
          onClick={() => openPage('/cli-pair')}
          className="inline-flex items-center font-medium text-accent-text hover:underline"
        >
          Pair CLI
          <ArrowUpRight size={12} strokeWidth={2} />
        </button>{' '}
        and run <InlineCode>nuvra start</InlineCode>.
      </p>
    </>
  );
}
