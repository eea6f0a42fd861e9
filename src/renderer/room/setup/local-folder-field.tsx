import { Folder } from 'lucide-react';
import { useState } from 'react';
import type { Machine } from '../../../common/workspaces';
import { pickLocalFolder } from '../../api/machines';
import { Button } from '../../kit/button';
import { Input } from '../../kit/input';
import { cn } from '../../lib/cn';
import { failureText, useAnswersFor } from '../../lib/resource';
import { FolderBrowserDialog } from './folder-browser-dialog';
import { fieldClass } from './form-look';

interface Props {
  machine: Machine | null;
  /** It is online and has the agent's tool. */
  machineReady: boolean;
  repoPath: string;
  onRepoPath: (path: string) => void;
  onError: (text: string) => void;
}

/** A folder on the agent's machine, chosen in that computer's own dialog or by browsing it from here. */
export function LocalFolderField({ machine, machineReady, repoPath, onRepoPath, onError }: Props) {
  const [picking, setPicking] = useState(false);
  const [browsing, setBrowsing] = useState(false);
  const answersFor = useAnswersFor(machine?.id ?? null);

  const pick = async () => {
    if (!machine) return;
    setPicking(true);
    onError('');
    try {
      await answersFor(
        () => pickLocalFolder(machine.id),
        (path) => path && onRepoPath(path),
      );
    } catch (error) {
      onError(failureText(error, 'Failed to pick folder'));
    }
    setPicking(false);
  };

  // Nobody sits in front of those to see a dialog.
  const isRemote = machine && (machine.headless || machine.kind === 'team');
  return (
    <div className="flex flex-wrap gap-2">
      <Input
        readOnly
        aria-label="Folder"
        value={repoPath}
        title={repoPath || undefined}
        placeholder={machine ? `Select a folder on ${machine.name}…` : 'Pick a machine first…'}
        className={cn(fieldClass, 'min-w-50 flex-1 font-mono text-sm')}
      />
      {!isRemote && (
        <Button
          icon={Folder}
          busy={picking}
          disabled={!machineReady}
          title={machine ? `Opens a folder picker on ${machine.name}` : undefined}
          onClick={pick}
          className={cn(fieldClass, 'max-w-50')}
        >
          <span className="truncate">
            {picking ? 'Opening…' : machine ? `Choose on ${machine.name}` : 'Choose folder…'}
          </span>
        </Button>
      )}
      <Button
        disabled={!machineReady}
        title={machine ? `Browse folders on ${machine.name}` : undefined}
        onClick={() => setBrowsing(true)}
        className={fieldClass}
      >
        Browse
      </Button>
      {browsing && machine && (
        <FolderBrowserDialog
          machine={machine}
          initialPath={repoPath || undefined}
          onClose={() => setBrowsing(false)}
          onPick={(path) => {
            onRepoPath(path);
            setBrowsing(false);
          }}
        />
      )}
    </div>
  );
}
