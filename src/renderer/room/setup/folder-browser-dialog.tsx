import { ChevronRight, CornerLeftUp, Folder, FolderGit2, House, LoaderCircle } from 'lucide-react';
import { Fragment, useEffect, useEffectEvent, useState } from 'react';
import type { FolderListing } from '../../../common/worker';
import type { Machine } from '../../../common/workspaces';
import { fetchMachineDirs } from '../../api/machines';
import { Badge } from '../../kit/badge';
import { Button } from '../../kit/button';
import { Dialog } from '../../kit/dialog';
import { IconButton } from '../../kit/icon-button';
import { LongList } from '../../kit/long-list';
import { menuRowClass } from '../../kit/menu-item';
import { cn } from '../../lib/cn';
import { createLoadFor, failureText } from '../../lib/resource';
import { MachineAvatar } from '../../widgets/machines/machine-avatar';
import { machineStatus } from '../../widgets/machines/machine-ui';
import { crumbs } from './folder-crumbs';

interface Props {
  machine: Machine;
  /** Where it starts; the top when absent. */
  initialPath?: string;
  onPick: (path: string) => void;
  onClose: () => void;
}

/** Of a top level with a single folder, what is in that: there is nothing else to open. */
async function listFolders(machineId: string, path?: string): Promise<FolderListing> {
  const listing = await fetchMachineDirs(machineId, path);
  const [only, ...others] = listing.entries;
  if (path || !only || others.length > 0) return listing;
  return fetchMachineDirs(machineId, only.path).catch(() => listing);
}

const crumbClass = 'h-7 max-w-45 truncate rounded-sm px-1.5 text-sm hover:bg-control hover:text-ink';

/** Chooses a folder of a machine from afar. */
export function FolderBrowserDialog({ machine, initialPath, onPick, onClose }: Props) {
  const [page, setPage] = useState({ listing: null as FolderListing | null, loading: true, error: '' });
  const [loadFor] = useState(() => createLoadFor());
  const { listing, loading, error } = page;

  /** The top without a path. A folder that can't be read leaves the list as it is, and `error` says why. */
  const open = async (path?: string, error = '') => {
    setPage((page) => ({ ...page, loading: true, error }));
    try {
      await loadFor(
        path ?? '',
        () => listFolders(machine.id, path),
        (listing) => setPage({ listing, loading: false, error }),
      );
    } catch (failure) {
      const reason = failureText(failure, "Couldn't list folders");
      if (path && !listing) await open(undefined, reason);
      else setPage((page) => ({ ...page, loading: false, error: reason }));
    }
  };
  const start = useEffectEvent(() => void open(initialPath || undefined));
  // biome-ignore lint/correctness/useExhaustiveDependencies: another start is another question
  useEffect(start, [initialPath]);

  const parts = crumbs(listing?.path ?? '');
  return (
    <Dialog
      open
      onClose={onClose}
      className="w-[min(560px,calc(100vw-32px))]"
      title={
        <span className="flex items-center gap-3">
          <MachineAvatar seed={machine.id} os={machine.os} status={machineStatus(machine)} size={32} />
          <span className="min-w-0">
            Choose a folder
            <span className="block truncate text-sm font-normal tracking-normal text-muted"> on {machine.name}</span>
          </span>
        </span>
      }
      footer={
        <>
          <span
            title={listing?.path || undefined}
            className="mr-auto min-w-0 flex-1 self-center truncate font-mono text-sm text-muted"
          >
            {listing?.path || '—'}
          </span>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            variant="primary"
            disabled={!listing?.path || loading}
            onClick={() => listing && onPick(listing.path)}
          >
            Choose this folder
          </Button>
        </>
      }
    >
      <nav aria-label="Folder path" className="mb-2 flex flex-wrap items-center gap-0.5 text-muted">
        <IconButton
          size="sm"
          icon={House}
          label={listing && listing.roots.length > 0 ? 'Allowed folders' : 'Home'}
          onClick={() => void open()}
        />
        {parts.map(({ label, path }, index) => (
          <Fragment key={path}>
            <ChevronRight size={12} strokeWidth={2} className="shrink-0 text-faint" />
            <button
              type="button"
              title={path}
              onClick={() => void open(path)}
              className={cn(crumbClass, index === parts.length - 1 && 'font-medium text-ink')}
            >
              {label}
            </button>
          </Fragment>
        ))}
      </nav>
      {/* Whoever opens a folder with two clicks would mark the words that come in its place. */}
      <div className="flex h-[min(320px,38vh)] flex-col rounded-lg border border-line bg-page p-1 select-none">
        {loading && (
          // A machine nearby answers before anybody could read this.
          <p
            role="status"
            className="flex animate-rise items-center gap-2 p-2 text-ui text-muted"
            style={{ animationDelay: '150ms' }}
          >
            <LoaderCircle size={14} className="animate-spin" />
            Reading folders on {machine.name}…
          </p>
        )}
        {!loading && error && (
          <p role="alert" className="p-2 text-ui text-danger-text">
            {error}
          </p>
        )}
        {!loading && listing && <Folders listing={listing} onOpen={open} onPick={onPick} />}
      </div>
    </Dialog>
  );
}

function Folders({
  listing: { parent, entries },
  onOpen,
  onPick,
}: {
  listing: FolderListing;
  onOpen: (path: string) => void;
  onPick: (path: string) => void;
}) {
  const up = parent === null ? 0 : 1;
  return (
    <LongList
      className="min-h-0 flex-1"
      count={up + Math.max(1, entries.length)}
      rowHeight={() => 32}
      rowKey={(index) => entries[index - up]?.path ?? String(index)}
    >
      {(index) => {
        if (index < up) {
          return (
            <button type="button" aria-label="Parent folder" onClick={() => onOpen(parent!)} className={menuRowClass}>
              <CornerLeftUp size={14} className="shrink-0" />
              ..
            </button>
          );
        }
        const entry = entries[index - up];
        if (!entry) return <p className="px-2 py-1.5 text-ui text-muted">No folders here.</p>;
        const Icon = entry.isGitRepo ? FolderGit2 : Folder;
        return (
          <div className="group/folder relative">
            <button type="button" onClick={() => onOpen(entry.path)} className={menuRowClass}>
              <Icon size={14} className="shrink-0" />
              <span className="truncate">{entry.name}</span>
              {entry.isGitRepo && <Badge>git</Badge>}
            </button>
            {entry.isGitRepo && (
              <Button
                size="sm"
                onClick={() => onPick(entry.path)}
                aria-label={`Use ${entry.name}`}
                className="absolute top-0.5 right-1 opacity-0 group-hover/folder:opacity-100 group-focus-within/folder:opacity-100"
              >
                Use
              </Button>
            )}
          </div>
        );
      }}
    </LongList>
  );
}
