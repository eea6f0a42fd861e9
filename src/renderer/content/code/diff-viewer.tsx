import { FileDiff } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import type { RoomServerEvents } from '../../../common/room-events';
import { GhostRows } from '../../kit/ghost-rows';
import { ScrollBox } from '../../kit/scroll-box';
import { cn } from '../../lib/cn';
import { counted } from '../../lib/counted';
import { PatchView } from './patch-view';
import type { DiffFormat } from './render-diff';
import { changedLines, filesAt, type PatchFile, splitPatch } from './split-patch';

type DiffListener = RoomServerEvents['diff-update'];

interface FileProps extends PatchFile {
  open: boolean;
  onToggle: () => void;
  hideToggle?: boolean;
  outputFormat?: DiffFormat;
  /** Takes the room that its panel gives, and scrolls with it. */
  fill?: boolean;
  showFileHeader?: boolean;
}

/** One file of a patch: its name and how much changed, and its lines once it is opened. */
function CollapsibleFileDiff({
  path,
  patch,
  open,
  onToggle,
  hideToggle = false,
  outputFormat,
  fill = false,
  showFileHeader = false,
}: FileProps) {
  const { added, removed } = useMemo(() => changedLines(patch), [patch]);
  // Drawn for the first opening, and kept while closed.
  const [opened, setOpened] = useState(open);
  if (open && !opened) setOpened(true);
  return (
    <div className={cn(fill && 'h-full')}>
      {!hideToggle && (
        <button
          type="button"
          aria-expanded={open}
          onClick={onToggle}
          className="flex h-9 w-full items-center gap-2 px-3 text-left text-sm transition-colors duration-(--time-hover) -outline-offset-2 hover:bg-control/50"
        >
          <span
            aria-hidden
            className={cn('text-faint select-none transition-transform duration-(--time-turn)', open && 'rotate-90')}
          >
            ▸
          </span>
          <span className="min-w-0 flex-1 truncate font-mono text-ink">{path}</span>
          <span className="text-success-text tabular-nums select-none">+{added}</span>
          <span className="text-danger-text tabular-nums select-none">−{removed}</span>
        </button>
      )}
      {opened && (
        <ScrollBox hidden={!open} className={fill ? 'h-full' : 'max-h-[50vh] border-t border-line'}>
          <PatchView patch={patch} format={outputFormat} withNames={showFileHeader} />
        </ScrollBox>
      )}
    </div>
  );
}

interface Props {
  /** A room's socket: the patch then follows the changes that an agent makes. */
  socket?: {
    on: (event: 'diff-update', listener: DiffListener) => unknown;
    off: (event: 'diff-update', listener: DiffListener) => unknown;
  } | null;
  initialPatch?: string;
  hideHeader?: boolean;
  /** Whose changes count; without it everybody's do. */
  agentId?: string | null;
  /** Shows only this file, without the row that opens it: goes with `defaultExpanded`. */
  filterPath?: string | null;
  defaultExpanded?: boolean;
  outputFormat?: DiffFormat;
  fill?: boolean;
  showFileHeader?: boolean;
}

/** A patch, file by file. */
export function DiffViewer({
  socket,
  initialPatch = '',
  hideHeader = false,
  agentId,
  filterPath,
  defaultExpanded = false,
  outputFormat,
  fill = false,
  showFileHeader = false,
}: Props) {
  const [shown, setShown] = useState({ initialPatch, patch: initialPatch });
  if (shown.initialPatch !== initialPatch) setShown({ initialPatch, patch: initialPatch });
  useEffect(() => {
    if (!socket) return;
    const update: DiffListener = (patch, from) => {
      if (!agentId || from === agentId) setShown((shown) => ({ ...shown, patch }));
    };
    socket.on('diff-update', update);
    return () => {
      socket.off('diff-update', update);
    };
  }, [socket, agentId]);

  const files = useMemo(() => {
    const all = splitPatch(shown.patch);
    return filterPath ? filesAt(all, filterPath) : all;
  }, [shown.patch, filterPath]);
  const [open, setOpen] = useState<Record<string, boolean>>({});

  return (
    <div className={cn('min-w-0', fill && 'h-full')}>
      {!hideHeader && (
        <div className="flex items-baseline gap-2 px-3 py-2">
          <h3 className="font-medium text-ink">Changes</h3>
          {files.length > 0 && <span className="text-sm text-muted">{counted(files.length, 'file')}</span>}
        </div>
      )}
      {files.length === 0 ? (
        <div className="px-4 py-6 text-center">
          <GhostRows icon={FileDiff} rows={2} compact />
          <p className="mt-2 text-muted">No changes</p>
        </div>
      ) : (
        <div className={cn('divide-y divide-line', fill && 'h-full')}>
          {files.map(({ path, patch }, i) => {
            const key = `${i}:${path}`;
            return (
              <CollapsibleFileDiff
                key={key}
                path={path}
                patch={patch}
                open={open[key] ?? defaultExpanded}
                onToggle={() => setOpen((open) => ({ ...open, [key]: !(open[key] ?? defaultExpanded) }))}
                hideToggle={Boolean(filterPath)}
                outputFormat={outputFormat}
                fill={fill}
                showFileHeader={showFileHeader}
              />
            );
          })}
        </div>
      )}
    </div>
  );
}
