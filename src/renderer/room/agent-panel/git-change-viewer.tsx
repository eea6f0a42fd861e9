import { ArrowLeft, GitCommitHorizontal } from 'lucide-react';
import { useMemo } from 'react';
import type { WorkspaceGit } from '../../../common/api/agent-workspace';
import { isCut } from '../../../common/cut-patch';
import type { GitChange, GitCommitSummary } from '../../../common/worker';
import { fetchWorkspaceCommitDiff } from '../../api/agent-workspace';
import { PatchView } from '../../content/code/patch-view';
import type { DiffFormat } from '../../content/code/render-diff';
import { changedLines, splitPatch } from '../../content/code/split-patch';
import { FileGlyph } from '../../content/files/file-glyph';
import { IconButton } from '../../kit/icon-button';
import { Segmented } from '../../kit/segmented';
import { baseName } from '../../lib/paths';
import { useResource } from '../../lib/resource';
import { PanelHint, PanelMessage, PanelSpinner } from './panel-message';

const LAYOUTS = [
  { value: 'side-by-side', label: 'Side by side' },
  { value: 'line-by-line', label: 'Inline' },
] as const;

export const commitCaption = ({ sha, author, relativeTime }: GitCommitSummary) =>
  [sha, author, relativeTime].join(' · ');

/** A commit's text without its message and statistics. */
function withoutHeader(text: string): string {
  const start = text.search(/^diff --git /m);
  return start < 0 ? '' : text.slice(start);
}

interface Props {
  roomId: string;
  agentId: string;
  snapshot: WorkspaceGit;
  change?: GitChange;
  commit?: GitCommitSummary;
  layout: DiffFormat;
  onLayout: (layout: DiffFormat) => void;
  /** Only where this pane covers the list. */
  onBack?: () => void;
}

/** The diff of one uncommitted file or of one commit. */
export function GitChangeViewer({ roomId, agentId, snapshot, change, commit, layout, onLayout, onBack }: Props) {
  const shown = useResource(commit?.sha ?? null, (sha) => fetchWorkspaceCommitDiff(roomId, agentId, sha));
  const files = useMemo(() => splitPatch(snapshot.diff), [snapshot.diff]);
  // By its whole path only: a file that the diff doesn't reach must not borrow the patch of a namesake.
  const text = (commit ? shown.data?.diff : files.find(({ path }) => path === change?.path)?.patch) ?? '';
  const patch = useMemo(() => withoutHeader(text), [text]);
  const { added, removed } = useMemo(() => changedLines(patch), [patch]);
  // Early workers cut the whole diff at its end, without a mark in the file.
  const isWhole = text && !isCut(text) && isCut(snapshot.diff);
  const truncated = commit ? shown.data?.truncated : change && snapshot.diffTruncated && !isWhole;

  function body() {
    if (!commit && !change) {
      return (
        <PanelHint title="Select a change">
          The full diff opens here, side by side, the same way a file opens in Files.
        </PanelHint>
      );
    }
    if (shown.error) return <PanelMessage tone="danger">{shown.error}</PanelMessage>;
    if (commit && shown.loading) return <PanelSpinner />;
    if (patch) return <PatchView windowed patch={patch} format={layout} withNames={Boolean(commit)} />;
    const isUntracked = change?.status.startsWith('?');
    return (
      <PanelMessage>{isUntracked ? 'No diff for this untracked file yet.' : 'No diff for this change.'}</PanelMessage>
    );
  }

  return (
    <>
      <header className="flex h-12 shrink-0 items-center gap-2 border-b border-line pr-2 pl-3">
        {onBack && (
          <IconButton icon={ArrowLeft} size="sm" label="Back to changes" className="-mx-1.5" onClick={onBack} />
        )}
        {commit && <GitCommitHorizontal size={16} className="shrink-0 text-muted" />}
        {change && <FileGlyph name={change.path} />}
        <div className="min-w-0 flex-1">
          <h3 title={commit?.subject ?? change?.path} className="flex text-ui text-muted">
            {change && (
              <span className="shrink-[1000] truncate">{change.path.slice(0, -baseName(change.path).length)}</span>
            )}
            {commit || change ? (
              <span dir="auto" className="truncate font-medium text-ink">
                {commit?.subject ?? baseName(change?.path ?? '')}
              </span>
            ) : (
              'Diff'
            )}
          </h3>
          <p className="truncate text-xs text-muted">
            {commit ? commitCaption(commit) : (change?.status ?? 'Select a file or commit')}
          </p>
        </div>
        {patch && (
          <span className="shrink-0 text-xs tabular-nums">
            <span className="text-success-text">+{added}</span> <span className="text-danger-text">−{removed}</span>
          </span>
        )}
        <Segmented label="Diff layout" options={LAYOUTS} value={layout} onChange={onLayout} />
      </header>
      {/* Both sides stay in view in a narrow dock; their lines wrap. */}
      <div key={commit?.sha ?? change?.path} className="min-h-0 flex-1 overflow-auto [&_.diff]:min-w-0!">
        {body()}
      </div>
      {truncated && (
        <p className="border-t border-line px-3 py-1.5 text-xs text-warning-text">
          Diff truncated. The rest is in the terminal.
        </p>
      )}
    </>
  );
}
