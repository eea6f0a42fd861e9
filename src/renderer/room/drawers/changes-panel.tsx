import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react';
import { DiffViewer } from '../../content/code/diff-viewer';
import { Label } from '../../kit/label';
import { LoadError } from '../../kit/load-error';
import { RightOverlay } from '../../kit/right-overlay';
import { Skeleton } from '../../kit/skeleton';
import { cn } from '../../lib/cn';
import { counted } from '../../lib/counted';
import { Link } from '../../navigation/router';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { selectedRuntime } from '../context/room-view';
import { useRoomEvent } from '../context/use-live-resource';

/** What the selected agent has changed or, for one in the cloud, where its work goes. */
export function SidePanel() {
  const room = useRoomContext();
  const { selectedDiff, selectedAgentId, connected, requestDiff, showDiff } = room;
  const isCloud = useRoomValue(selectedRuntime) === 'cloud';
  const [failure, setFailure] = useState('');
  const load = useCallback(() => {
    setFailure('');
    if (selectedAgentId && connected) requestDiff(selectedAgentId);
  }, [selectedAgentId, connected, requestDiff]);
  useEffect(load, [load]);
  useEffect(() => (selectedAgentId ? showDiff(selectedAgentId) : undefined), [selectedAgentId, showDiff]);
  useRoomEvent('error', (sentence, refused) => {
    if (refused === 'request-diff') setFailure(sentence);
  });
  // "No changes" is said only when that is known.
  const error = connected ? failure : 'Not connected to the session.';
  const isLoading = !error && Boolean(selectedAgentId && !(selectedAgentId in room.diffByAgent));
  const files = useMemo(() => selectedDiff.match(/^diff --git /gm)?.length ?? 0, [selectedDiff]);
  return (
    <RightOverlay
      title={isCloud ? 'Cloud' : 'Changes'}
      subtitle={!isCloud && files > 0 ? counted(files, 'file') : undefined}
      onClose={() => room.setChangesOpen(false)}
    >
      <div className="overflow-y-auto">
        {isCloud && <CloudRun />}
        {!isCloud && error && (
          <div className="p-4">
            <LoadError message={error} onRetry={load} />
          </div>
        )}
        {!isCloud && isLoading && <Skeleton className="m-4 h-24" />}
        {!isCloud && !isLoading && (selectedDiff || !error) && (
          <DiffViewer socket={room.socket} initialPatch={selectedDiff} agentId={selectedAgentId} hideHeader />
        )}
      </div>
    </RightOverlay>
  );
}

function CloudRun() {
  const { selectedAgent, cloudMeta, roomInfo } = useRoomContext();
  // The room's own details are those of its last agent in the cloud, which need not be the selected one.
  const { repoUrl, startingRef, branch, prUrl, autoCreatePR } = selectedAgent ?? {
    prUrl: roomInfo?.prUrl,
    ...cloudMeta,
  };
  return (
    <section className="m-4 rounded-lg border border-line bg-surface p-4">
      <h3 className="font-medium text-ink">Cloud run metadata</h3>
      <p className="text-sm text-muted">Branch and PR details appear here as the agent works.</p>
      <dl className="mt-4 flex flex-col gap-3">
        <MetaRow label="Repository" value={repoUrl || 'No repository (research / chat)'} mono={Boolean(repoUrl)} />
        <MetaRow label="Starting ref" value={startingRef} mono />
        <MetaRow label="Branch" value={branch} mono />
        <MetaRow label="Integration branch" value={roomInfo?.integrationBranch} mono />
        <MetaRow
          label="Integration PR"
          value={linkTo(roomInfo?.integrationPrUrl) || 'Click Integrate on an agent to merge into the shared PR'}
        />
        <MetaRow
          label="Pull request"
          value={
            linkTo(prUrl) ||
            (autoCreatePR ? 'PR will appear when the agent opens one' : 'Auto-create PR is off for this room')
          }
        />
      </dl>
    </section>
  );
}

const linkTo = (url: string | undefined) =>
  url && (
    <Link href={url} target="_blank" rel="noreferrer" className="text-accent-text hover:underline">
      {url}
    </Link>
  );

const MetaRow = ({ label, value, mono }: { label: string; value: ReactNode; mono?: boolean }) => (
  <div>
    <dt>
      <Label>{label}</Label>
    </dt>
    <dd className={cn('wrap-anywhere text-secondary', mono && 'font-mono text-sm')}>{value || '—'}</dd>
  </div>
);
