import { ChevronRight, ChevronsDownUp, Search, X } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import type { WorkspaceEntry, WorkspaceSearchMatch } from '../../../common/worker';
import { fetchWorkspaceFile } from '../../api/agent-workspace';
import { FileGlyph, FolderGlyph } from '../../content/files/file-glyph';
import { IconButton } from '../../kit/icon-button';
import { Input } from '../../kit/input';
import { Label } from '../../kit/label';
import { LongList } from '../../kit/long-list';
import { cn } from '../../lib/cn';
import { formatBytes } from '../../lib/format-bytes';
import { useLayer } from '../../lib/layers';
import { parentDirs } from '../../lib/paths';
import { useRefreshed } from '../../lib/use-refreshed';
import { FilePane, type FileReading } from './file-pane';
import { SearchResults, useFileSearch } from './file-search';
import { type Folder, INDENT_PX, ROW_BASE_PX } from './file-tree';
import { ListAndDetail } from './list-and-detail';
import { ErrorLine, PanelMessage, Spinner } from './panel-message';
import { RefreshButton } from './refresh-button';
import { useFileTree } from './use-file-tree';

const SPLIT_FROM_PX = 600;
const ROW_PX = 26;

/** A read-only explorer of an agent's folder. The caller keys it by the agent. */
export function SandboxFilesView({ roomId, agentId, width }: { roomId: string; agentId: string; width: number }) {
  const tree = useFileTree(roomId, agentId);
  const [selected, setSelected] = useState<string | null>(null);
  const file = useRefreshed(selected, (path) => fetchWorkspaceFile(roomId, agentId, path), null);
  const [reading, setReading] = useState<FileReading>({ wrap: false, view: 'preview' });
  const [text, setText] = useState('');
  const query = text.trim();
  const search = useFileSearch(roomId, agentId, query);
  useLayer(text !== '', () => setText(''));
  /** The row that the tree scrolls to. */
  const [revealed, setRevealed] = useState<string>();
  const split = width >= SPLIT_FROM_PX;
  const { root, rows } = tree;

  const openFile = (path: string) => (path === selected ? void file.reload() : setSelected(path));
  const reveal = ({ path, type }: WorkspaceSearchMatch) => {
    setText('');
    tree.open(type === 'dir' ? [...parentDirs(path), path] : parentDirs(path));
    setRevealed(path);
    if (type === 'file') openFile(path);
    else if (!split) setSelected(null);
  };
  /** A name that was typed and confirmed. Its search may still be under way. */
  const [confirmed, setConfirmed] = useState('');
  const revealFirst = useEffectEvent(() => {
    setConfirmed('');
    if (search.results?.[0]) reveal(search.results[0]);
  });
  useEffect(() => {
    if (confirmed && confirmed === query && confirmed === search.answered) revealFirst();
  }, [confirmed, query, search.answered]);
  const choose = ({ path, type }: WorkspaceEntry) => {
    setRevealed(undefined);
    if (type === 'dir') tree.toggle(path);
    else openFile(path);
  };

  function rowsOrResults() {
    if (query) return <SearchResults {...search} query={query} onPick={reveal} />;
    if (root?.error && !root.entries) return <PanelMessage tone="danger">{root.error}</PanelMessage>;
    return (
      <LongList
        aria-label="Files"
        className="min-h-0 flex-1 pb-2"
        count={rows.length}
        rowHeight={() => ROW_PX}
        rowKey={(index) => rows[index]!.key}
        shown={revealed ? rows.findIndex(({ key }) => key === revealed) : undefined}
      >
        {(index) => {
          const row = rows[index]!;
          if (!('entry' in row)) return <FolderNote folder={row.folder} depth={row.depth} />;
          return (
            <EntryRow
              entry={row.entry}
              depth={row.depth}
              isOpen={tree.expanded.has(row.key)}
              isSelected={row.key === selected}
              withSize={split}
              onClick={() => choose(row.entry)}
            />
          );
        }}
      </LongList>
    );
  }

  const explorer = (
    <>
      <Label className="flex shrink-0 justify-between px-3 pt-2.5">
        Explorer <span className="text-faint tabular-nums">{root?.entries?.length}</span>
      </Label>
      <div className="flex shrink-0 items-center gap-0.5 py-2 pr-2 pl-3">
        <div className="relative mr-1 min-w-0 flex-1">
          <Search size={13} className="pointer-events-none absolute top-2 left-2 text-faint" />
          <Input
            aria-label="Go to file"
            placeholder="Go to file…"
            spellCheck={false}
            className={cn('h-7 pl-7', text && 'pr-7')}
            value={text}
            onChange={({ target: { value } }) => {
              setText(value.trim() ? value : '');
              setConfirmed('');
            }}
            onKeyDown={({ key, nativeEvent }) => key === 'Enter' && !nativeEvent.isComposing && setConfirmed(query)}
          />
          {text && (
            <IconButton
              icon={X}
              size="sm"
              label="Clear search"
              className="absolute top-0 right-0"
              onClick={() => setText('')}
            />
          )}
        </div>
        <IconButton icon={ChevronsDownUp} size="sm" label="Collapse all folders" onClick={tree.collapse} />
        <RefreshButton
          loading={root?.loading ?? true}
          onClick={() => {
            tree.refresh();
            void file.reload();
          }}
        />
      </div>
      {root?.entries && root.error && <ErrorLine className="px-3 pb-2">{root.error}</ErrorLine>}
      {rowsOrResults()}
    </>
  );

  return (
    <ListAndDetail
      listWidth={split ? Math.min(300, Math.max(210, Math.round(width * 0.34))) : null}
      isOpen={selected !== null}
      list={explorer}
    >
      <FilePane
        path={selected}
        file={file.error ? null : file.data}
        loading={file.refreshing}
        error={file.error}
        reading={reading}
        onReading={setReading}
        onBack={split ? undefined : () => setSelected(null)}
        onShowFolder={(path) => reveal({ path, type: 'dir' })}
      />
    </ListAndDetail>
  );
}

const indentOf = (depth: number) => ROW_BASE_PX + INDENT_PX * depth;

const Guides = ({ depth }: { depth: number }) =>
  Array.from({ length: depth }, (_, level) => indentOf(level) + 6).map((left) => (
    <span key={left} className="absolute inset-y-0 w-px bg-line" style={{ left }} />
  ));

interface RowProps {
  entry: WorkspaceEntry;
  depth: number;
  isOpen: boolean;
  isSelected: boolean;
  withSize: boolean;
  onClick: () => void;
}

function EntryRow({
  entry: { name, path, type, sizeBytes = 0 },
  depth,
  isOpen,
  isSelected,
  withSize,
  onClick,
}: RowProps) {
  const isFolder = type === 'dir';
  return (
    <button
      type="button"
      title={path}
      aria-expanded={isFolder ? isOpen : undefined}
      aria-current={isSelected || undefined}
      onClick={onClick}
      style={{ paddingLeft: indentOf(depth) }}
      className={cn(
        'relative flex size-full items-center gap-1.5 pr-3 text-left text-ui -outline-offset-2',
        isSelected ? 'bg-control' : 'hover:bg-control/50',
      )}
    >
      <Guides depth={depth} />
      {isSelected && <span className="absolute left-0 h-4 w-[3px] rounded-full bg-accent" />}
      <span className="w-3 shrink-0 text-faint">
        {isFolder && <ChevronRight size={12} strokeWidth={2} className={cn(isOpen && 'rotate-90')} />}
      </span>
      {isFolder ? <FolderGlyph open={isOpen} /> : <FileGlyph name={name} />}
      <span
        className={cn('flex-1 truncate', name.startsWith('.') ? 'text-muted' : 'text-ink', isFolder && 'font-medium')}
      >
        {name}
      </span>
      {withSize && <span className="shrink-0 text-2xs text-faint tabular-nums">{formatBytes(sizeBytes)}</span>}
    </button>
  );
}

function FolderNote({ folder, depth }: { folder?: Folder; depth: number }) {
  const note = folder?.entries ? 'Empty' : folder?.error;
  return (
    <div className="relative flex h-full items-center pr-3 text-sm" style={{ paddingLeft: indentOf(depth) + 18 }}>
      <Guides depth={depth} />
      {note ? (
        <span title={note} className={cn('truncate', folder?.entries ? 'text-muted' : 'text-danger-text')}>
          {note}
        </span>
      ) : (
        <Spinner />
      )}
    </div>
  );
}
