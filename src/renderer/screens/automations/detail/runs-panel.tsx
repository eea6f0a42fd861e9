/*
 * Lists an automation's runs, opens one of them in place and lets a manager cancel those still
 * live. Which run is open is up to the parent: a row reports its id through `onExpand`, and
 * `expandedRunId` comes back as a prop. If that id isn't in the snapshot, the run is fetched
 * separately and put on top of the list. The snapshot's events supply the text on what a run waits
 * for, shared by the row and the opened view.
 */
import { Play } from 'lucide-react';
import { type AutomationRun, isLiveRun } from '../../../../common/automations';
import { cancelAutomationRun, fetchAutomationRun } from '../../../api/automations';
import { Button } from '../../../kit/button';
import { ChevronIcon } from '../../../kit/chevron-icon';
import { EmptyHint } from '../../../kit/empty-hint';
import { LoadError } from '../../../kit/load-error';
import { Panel } from '../../../kit/panel';
import { SectionHeader } from '../../../kit/section-header';
import { StatusPill } from '../../../kit/settings/status-pill';
import { useResource } from '../../../lib/resource';
import { useTick } from '../../../lib/use-tick';
import { RunStatusPill } from '../../../widgets/automations/automation-badges';
import { formatDateTime, formatDuration } from '../../../widgets/automations/automation-labels';
import { RunView } from '../run/run-view';
import { runPreview, waitOf } from './run-texts';
import { type PanelProps, POLL_MS } from './use-automation';

interface Props extends PanelProps {
  orgId?: string;
  /**
   * May name a run that the snapshot doesn't hold; null or undefined means that none is open.
   */
  expandedRunId?: string | null;
  /**
   * Called for a click on an open row as well as a closed one, so the parent decides whether a
   * second click closes it.
   */
  onExpand: (runId: string) => void;
}

export function RunsPanel({ snapshot, controls, orgId, expandedRunId, onExpand }: Props) {
  const { canManage } = snapshot;
  // A notice or the audit log may lead to a run that is no longer among the newest.
  const isListed = !expandedRunId || snapshot.runs.some(({ id }) => id === expandedRunId);
  // The key is null as long as the snapshot has the run, so the extra request is made only for one
  // outside it. It repeats every `POLL_MS`, since the snapshot doesn't bring news of that run.
  const older = useResource(isListed ? null : expandedRunId, fetchAutomationRun, { every: POLL_MS });
  // The fetched run goes first, whatever its age. It is asked for only when the snapshot lacks it,
  // as a run in both would give two rows the same key.
  const runs = older.data ? [older.data, ...snapshot.runs] : snapshot.runs;
  // Declining the question ends it here, before any request. The key `run:<id>` belongs to one
  // run, so cancelling it leaves the buttons of the other rows usable.
  const cancel = async (id: string) => {
    if (!(await controls.confirm('Cancel this run?', 'Cancel run', { cancel: 'Keep it running' }))) return;
    await controls.act(`run:${id}`, () => cancelAutomationRun(id));
  };
  return (
    <section>
      <SectionHeader icon={Play} title="Runs" />
      {older.error && <LoadError className="mb-3" message={older.error} onRetry={older.reload} />}
      {runs.length === 0 && <EmptyHint icon={Play} title="No runs" />}
      <Panel className="divide-y divide-line overflow-clip empty:hidden">
        {runs.map((run) => {
          const isOpen = run.id === expandedRunId;
          const isCancelling = controls.isBusy(`run:${run.id}`);
          // A recorded absence comes before the reason found in the events. `waitOf` gives
          // undefined for a run that is under way or finished, and the row then falls back to its
          // own words.
          const wait = run.absence ?? waitOf(run, snapshot.events);
          return (
            <div key={run.id}>
              <div className="flex items-center transition-colors duration-(--time-hover) hover:bg-control/50">
                <RunRow run={run} wait={wait} isOpen={isOpen} onClick={() => onExpand(run.id)} />
                {canManage && isLiveRun(run.status) && (
                  <Button size="sm" className="mr-3" disabled={isCancelling} onClick={() => cancel(run.id)}>
                    {isCancelling ? 'Cancelling…' : 'Cancel'}
                  </Button>
                )}
              </div>
              {isOpen && (
                <RunView
                  run={run}
                  automationId={snapshot.automation.id}
                  wait={wait}
                  canManage={canManage}
                  orgId={orgId}
                  onDraftChanged={controls.showDraft}
                  onMovedOn={controls.reload}
                />
              )}
            </div>
          );
        })}
      </Panel>
    </section>
  );
}

interface RowProps {
  run: AutomationRun;
  /**
   * Undefined when there is no reason to show; the row then says "Working…" or "No result",
   * depending on whether the run is live.
   */
  wait?: string;
  isOpen: boolean;
  onClick: () => void;
}

/**
 * The first line takes the error or summary, then the wait, then a general word. An open row
 * shortens the wait to "Waiting…", as `RunView` below it gets the full text.
 */
function RunRow({ run, wait, isOpen, onClick }: RowProps) {
  const { status, source, openDrafts, createdAt, startedAt, finishedAt } = run;
  const isLive = isLiveRun(status);
  // A second's tick is asked for only while a run is live and has started, because only then does
  // its duration change between renders. Runs that are queued without a start or already over pass
  // 0.
  useTick(isLive && startedAt ? 1000 : 0);
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onClick}
      className="flex h-15 min-w-0 flex-1 items-center gap-3 px-4 text-left -outline-offset-2"
    >
      <span className="min-w-0 flex-1">
        <span dir="auto" className="block truncate text-ink">
          {/* Opened, it says all of that below. */}
          {runPreview(run) || (wait && isOpen ? 'Waiting…' : wait) || (isLive ? 'Working…' : 'No result')}
        </span>
        <span className="mt-0.5 flex h-5 items-center gap-1.5 text-sm whitespace-nowrap text-muted">
          <RunStatusPill status={status} />
          {openDrafts > 0 && (
            <StatusPill dot tone="warning">
              {openDrafts} to review
            </StatusPill>
          )}
          <span className="capitalize">{source === 'composio' ? 'Event' : source}</span>·
          <span className="truncate tabular-nums">{formatDateTime(createdAt)}</span>
          {isLive && <span aria-hidden className="size-1.5 shrink-0 animate-live rounded-full bg-accent" />}
        </span>
      </span>
      <span className="text-xs text-faint tabular-nums @max-2xl:hidden">{formatDuration(startedAt, finishedAt)}</span>
      <ChevronIcon expanded={isOpen} size={14} sideways className="text-faint" />
    </button>
  );
}
