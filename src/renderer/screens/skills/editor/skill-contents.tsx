import { ChevronDown, ChevronRight, FileText, Folder, FolderOpen, Plus } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { normalizeSkillPath, sortSkillFiles } from '../../../../common/skill-files';
import { Button } from '../../../kit/button';
import { Form } from '../../../kit/form';
import { Input } from '../../../kit/input';
import { counted } from '../../../lib/counted';
import { parentDirs } from '../../../lib/paths';
import { failureText } from '../../../lib/resource';
import { FilePane } from './file-pane';
import { buildSkillFileTree, defaultCollapsedSkillDirs, type SkillFileNode } from './file-tree';
import type { SkillEditing } from './use-skill-draft';

/** The draft's files as a tree, beside the one that is selected. */
export function SkillContents({ editing }: { editing: SkillEditing }) {
  const { canEdit, change, setError } = editing;
  const { files } = editing.draft;
  const [selected, setSelected] = useState(0);
  /** The path of the file that takes the focus, since what had it is gone with the step that led there. */
  const [focused, setFocused] = useState('');
  const [collapsed, setCollapsed] = useState(() => defaultCollapsedSkillDirs(files));
  const index = Math.min(selected, files.length - 1);
  const file = files[index]!;

  const expand = (folders: string[]) => setCollapsed(new Set([...collapsed].filter((path) => !folders.includes(path))));

  /** Answers whether the path was taken. */
  function addFile(typed: string): boolean {
    try {
      const path = normalizeSkillPath(typed);
      if (files.some((each) => each.path === path)) throw new Error('A file with that path already exists');
      const next = sortSkillFiles([...files, { path, content: `# ${path}\n` }]);
      change({ files: next });
      setSelected(next.findIndex((each) => each.path === path));
      setFocused(path);
      expand(parentDirs(path));
      setError('');
      return true;
    } catch (error) {
      setError(failureText(error, 'Invalid file path'));
      return false;
    }
  }

  function removeFile(): void {
    const left = files.toSpliced(index, 1);
    change({ files: left });
    setFocused(left[Math.min(index, left.length - 1)]!.path);
  }

  function rowsOf(nodes: SkillFileNode[], depth: number): ReactNode[] {
    return nodes.flatMap((node) => {
      const key = `${node.type}:${node.path}`;
      if (node.type === 'file') {
        return [
          <TreeRow
            key={key}
            node={node}
            depth={depth}
            isOn={node.index === index}
            onPress={() => {
              setSelected(node.index);
              setFocused('');
            }}
          />,
        ];
      }
      const isOpen = !collapsed.has(node.path);
      const toggle = () => (isOpen ? setCollapsed(new Set(collapsed).add(node.path)) : expand([node.path]));
      return [
        <TreeRow key={key} node={node} depth={depth} isOn={isOpen} onPress={toggle} />,
        ...(isOpen ? rowsOf(node.children, depth + 1) : []),
      ];
    });
  }

  return (
    <section className="flex min-h-0 flex-1 flex-col overflow-hidden rounded-lg border border-line bg-surface">
      <div className="flex h-10 shrink-0 items-center justify-between gap-2 border-b border-line pr-1.5 pl-3">
        <span className="mr-auto shrink-0 text-sm font-medium text-secondary">{counted(files.length, 'file')}</span>
        {canEdit && <AddFile onAdd={addFile} onCancel={() => setError('')} />}
      </div>
      <div className="flex min-h-0 flex-1">
        <nav aria-label="Files" className="w-44 shrink-0 overflow-y-auto border-r border-line p-1 @3xl:w-60">
          {rowsOf(buildSkillFileTree(files), 0)}
        </nav>
        <FilePane
          key={file.path}
          file={file}
          autoFocus={file.path === focused}
          onChange={canEdit ? (content) => change({ files: files.with(index, { ...file, content }) }) : undefined}
          onRemove={canEdit && files.length > 1 ? removeFile : undefined}
        />
      </div>
    </section>
  );
}

function AddFile({ onAdd, onCancel }: { onAdd: (path: string) => boolean; onCancel: () => void }) {
  // Null while the row is closed, and undefined until it was open.
  const [path, setPath] = useState<string | null>();
  if (path == null) {
    return (
      <Button size="sm" variant="ghost" icon={Plus} autoFocus={path === null} onClick={() => setPath('')}>
        Add file
      </Button>
    );
  }
  return (
    <Form
      className="flex w-80 min-w-0 gap-1.5"
      onSubmit={() => {
        if (onAdd(path)) setPath(null);
      }}
    >
      <Input
        autoFocus
        aria-label="Path of the new file"
        placeholder="references/notes.md"
        spellCheck={false}
        value={path}
        onChange={(event) => setPath(event.target.value)}
        onKeyDown={({ key }) => {
          if (key !== 'Escape') return;
          setPath(null);
          onCancel();
        }}
        className="h-7 font-mono text-sm"
      />
      <Button type="submit" size="sm">
        Add
      </Button>
    </Form>
  );
}

interface RowProps {
  node: SkillFileNode;
  depth: number;
  /** A folder is open, a file is selected. */
  isOn: boolean;
  onPress: () => void;
}

const ICON = { size: 14, className: 'shrink-0 text-muted' };

function TreeRow({ node, depth, isOn, onPress }: RowProps) {
  const isFolder = node.type === 'dir';
  const [Chevron, FolderIcon] = isOn ? [ChevronDown, FolderOpen] : [ChevronRight, Folder];
  return (
    <button
      type="button"
      title={node.path}
      aria-expanded={isFolder ? isOn : undefined}
      aria-current={!isFolder && isOn}
      onClick={onPress}
      style={{ paddingLeft: 6 + 18 * depth }}
      className="flex h-7 w-full items-center gap-1 rounded-sm pr-2 text-ui text-secondary -outline-offset-2 hover:bg-control/50 aria-[current=true]:bg-control aria-[current=true]:text-ink"
    >
      {isFolder && <Chevron {...ICON} />}
      {isFolder ? <FolderIcon {...ICON} /> : <FileText {...ICON} />}
      <span className="ml-0.5 truncate">{node.name}</span>
    </button>
  );
}
