import { LoaderCircle, TriangleAlert } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import { type AutomationRun, isLiveRun } from '../../../../common/automations';
import type { ActionDraft } from '../../../../common/chat';
import { fetchAutomationRun } from '../../../api/automations';
import { ActionDraftList } from '../../../chat/message/drafts/action-draft-list';
import { Banner } from '../../../kit/banner';
import { LoadError } from '../../../kit/load-error';
import { Skeleton } from '../../../kit/skeleton';
import { useRefreshed } from '../../../lib/use-refreshed';
import { RoomLink } from '../room-link';
import { RunAbsence } from './run-absence';
import { RunArtifacts } from './run-artifacts';
import { runDraftActions, withDraft } from './run-drafts';
import { RunOutput } from './run-output';
import { RunSteps } from './run-steps';

const POLL_MS = 2500;

/** Polled while the run is live, and loaded again when the snapshot tells of a change to it. */
const useRunDetail = ({ id, status, openDrafts, absence }: AutomationRun) =>
  useRefreshed(id, fetchAutomationRun, `${status} ${openDrafts} ${absence}`, {
    every: isLiveRun(status) ? POLL_MS : 0,
  });

interface Props {
  /** As the snapshot lists it. */
  run: AutomationRun;
  automationId: string;
  /** What it, or only its files, waits for. */
  wait?: string;
  canManage: boolean;
  orgId?: string;
  onDraftChanged: (draft: ActionDraft) => void;
  /** The run has another status than the snapshot says. */
  onMovedOn: () => void;
}

/** What came of a run, and how. */
export function RunView({ run, automationId, wait, canManage, orgId, onDraftChanged, onMovedOn }: Props) {
  const { data: detail, error, loading, reload, update } = useRunDetail(run);
  const compare = useEffectEvent((status: AutomationRun['status']) => status === run.status || onMovedOn());
  const newStatus = detail?.status;
  useEffect(() => {
    if (newStatus) compare(newStatus);
  }, [newStatus]);
  const isLive = isLiveRun(run.status);
  const output = (detail?.outputText ?? run.outputText ?? '').trim();
  // That it waits for a person stands in its row already.
  const absence = run.status === 'awaiting_approval' ? run.absence : wait;
  const roomRun = detail?.transcript.find((entry) => entry.kind === 'room_turn');
  return (
    <div className="flex flex-col gap-3 border-t border-line bg-page p-4">
      {error && <LoadError message={error} onRetry={reload} />}
      {run.error && (
        <Banner tone="danger" icon={TriangleAlert}>
          {run.error}
        </Banner>
      )}
      {output && <RunOutput text={output} />}
      {absence && <RunAbsence>{absence}</RunAbsence>}
      {!output && !wait && isLive && (
        <p className="flex items-center gap-2 text-muted">
          <LoaderCircle size={14} className="animate-work" />
          Working…
        </p>
      )}
      {!output && !wait && !isLive && !run.error && detail && <p className="text-muted">No result</p>}
      {loading && <Skeleton className="h-7 w-44" />}
      {detail && (
        <>
          <ActionDraftList
            drafts={detail.drafts}
            place={`automation:${automationId}`}
            canSend={canManage}
            actions={runDraftActions(run.id)}
            onChange={(draft) => {
              update((held) => held && withDraft(held, draft));
              onDraftChanged(draft);
            }}
          />
          <RunArtifacts detail={detail} />
          {roomRun && (
            <p className="text-ui">
              <RoomLink roomId={roomRun.roomId} agentId={roomRun.agentId}>
                View the conversation in the room
              </RoomLink>
            </p>
          )}
          <RunSteps run={run} transcript={detail.transcript} output={output} orgId={orgId} />
        </>
      )}
    </div>
  );
}
