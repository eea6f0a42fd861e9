/*
 * Lists the files a swarm has produced, and lets a person view one, download one or download them
 * all. The list holds only the details of a file, so both viewing and single downloads fetch the
 * content first. All requests go through one action runner under separate keys, which is how the
 * buttons know what is pending, while a failure is shown in one shared banner. The viewer can save
 * what it shows without a second request.
 */
import { Download, FileText } from 'lucide-react';
import { useState } from 'react';
import type { SwarmAgent, SwarmArtifact, SwarmArtifactContent } from '../../../../common/swarms';
import { downloadSwarmExport, fetchSwarmArtifact } from '../../../api/swarms';
import { Markdown } from '../../../content/markdown/markdown';
import { DOCUMENT_BUDGET } from '../../../content/markdown/markdown-budget';
import { Banner } from '../../../kit/banner';
import { Button } from '../../../kit/button';
import { Dialog } from '../../../kit/dialog';
import { EmptyHint } from '../../../kit/empty-hint';
import { IconButton } from '../../../kit/icon-button';
import { cn } from '../../../lib/cn';
import { counted } from '../../../lib/counted';
import { saveBlob } from '../../../lib/save-blob';
import { useActions } from '../../../lib/use-action';
import { RelativeTime } from '../model/relative-time';
import { labelFor } from '../model/swarm-formats';
import { CARD } from '../model/swarm-marks';

/**
 * Decides three things: which files come first, which icon is green, and which are drawn as
 * Markdown whatever their name.
 */
const isReport = ({ kind }: SwarmArtifact) => kind === 'report';

function saveText({ name, content }: SwarmArtifactContent): void {
  // Only the last part of a path is kept, so "notes/plan.md" is saved as "plan.md". A name that
  // ends in a slash leaves an empty last part, which is why the fallback uses || and not ??, as
  // the latter would let the empty string through.
  saveBlob(new Blob([content], { type: 'text/plain;charset=utf-8' }), name.split('/').at(-1) || 'artifact.md');
}

interface Props {
  swarmId: string;
  artifacts: SwarmArtifact[];
  agents: SwarmAgent[];
}

export function SwarmArtifacts({ swarmId, artifacts, agents }: Props) {
  // Holds the fetched content and not an id, so an open viewer keeps showing the file as it was
  // when fetched, even if the list is refreshed behind it.
  const [viewed, setViewed] = useState<SwarmArtifactContent | null>(null);
  // Pending is a list of keys: 'view', 'export' or the id of a file being downloaded. A new action
  // needs a key that can't coincide with these.
  const { run, pending, error } = useActions();
  const isExporting = pending.includes('export');
  if (artifacts.length === 0) return <EmptyHint icon={FileText} title="No artifacts" />;

  // The fetched file is handed to setViewed, so the dialog appears when the content is there and
  // not at the click. Opening uses the same key for all files.
  const open = (id: string) => run('view', 'Failed to load', () => fetchSwarmArtifact(swarmId, id), setViewed);
  // Keyed by the file's id, so only that row's download button is disabled and several files can
  // be in progress side by side.
  const downloadOne = (id: string) =>
    run(id, 'Failed to download', () => fetchSwarmArtifact(swarmId, id).then(saveText));
  const downloadAll = () =>
    run('export', 'Failed to download artifacts', () => downloadSwarmExport(swarmId, 'artifacts'));
  // Reports come first, then the newest. With b a report and a not, the first difference is 1 - 0
  // = 1 and b moves ahead; for two of a sort it is 0, and the update time decides. The copy made
  // by toSorted leaves the prop in its own order.
  const ordered = artifacts.toSorted((a, b) => Number(isReport(b)) - Number(isReport(a)) || b.updatedAt - a.updatedAt);

  return (
    <div className="flex flex-col gap-3">
      <div className="flex items-center justify-between text-sm text-muted">
        {counted(artifacts.length, 'file')}
        <Button size="sm" icon={Download} busy={isExporting} onClick={downloadAll}>
          {isExporting ? 'Preparing…' : 'Download all'}
        </Button>
      </div>
      {error && <Banner tone="danger">{error}</Banner>}
      <ul className={cn(CARD, 'divide-y divide-line overflow-hidden')}>
        {ordered.map((artifact) => (
          <li
            key={artifact.id}
            className="flex items-center pr-3 transition-colors duration-(--time-hover) hover:bg-control/50"
          >
            <OpenButton
              artifact={artifact}
              author={labelFor(agents, artifact.agentId)}
              onOpen={() => open(artifact.id)}
            />
            <IconButton
              size="sm"
              icon={Download}
              label={`Download ${artifact.name}`}
              disabled={pending.includes(artifact.id)}
              onClick={() => downloadOne(artifact.id)}
            />
          </li>
        ))}
      </ul>
      {viewed && <ArtifactViewer file={viewed} onClose={() => setViewed(null)} />}
    </div>
  );
}

/**
 * Fills the row beside the download button instead of around it, because a button may not contain
 * another. The size is shown in units of 1024 bytes with one decimal, so 1536 reads as 1.5 KB.
 */
function OpenButton({ artifact, author, onOpen }: { artifact: SwarmArtifact; author: string; onOpen: () => void }) {
  const { name, kind, size, updatedAt } = artifact;
  return (
    <button
      type="button"
      onClick={onOpen}
      className="flex h-14 min-w-0 flex-1 items-center gap-3 px-4 text-left -outline-offset-2"
    >
      <FileText size={16} className={isReport(artifact) ? 'text-success' : 'text-muted'} />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium text-ink">{name}</span>
        <span className="block truncate text-sm text-muted">
          {kind} · {(size / 1024).toFixed(1)} KB · {author} · <RelativeTime time={updatedAt} />
        </span>
      </span>
    </button>
  );
}

function ArtifactViewer({ file, onClose }: { file: SwarmArtifactContent; onClose: () => void }) {
  // The extension test ignores case and includes plain text, so "NOTES.TXT" is drawn as Markdown
  // too. Other files, such as "data.json", are shown verbatim in a pre, where line breaks and
  // indents are kept.
  const isMarkdown = isReport(file) || /\.(md|markdown|txt)$/i.test(file.name);
  return (
    <Dialog
      open
      onClose={onClose}
      label={file.name}
      className="top-[5vh] max-h-[90vh] w-[min(896px,calc(100vw-32px))]"
      title={
        <span className="-mt-1 flex items-center justify-between gap-3 pb-2">
          <span className="truncate">{file.name}</span>
          <Button size="sm" icon={Download} onClick={() => saveText(file)}>
            Download
          </Button>
        </span>
      }
    >
      {isMarkdown ? (
        <Markdown byAgent content={file.content} budget={DOCUMENT_BUDGET} gradual />
      ) : (
        <pre className="font-mono text-sm break-words whitespace-pre-wrap">{file.content}</pre>
      )}
    </Dialog>
  );
}
