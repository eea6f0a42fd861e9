/*
 * Draws the top of an automation's page: its name and state, pills that lead to the tab where
 * something waits, a sentence on when it runs, and the run, pause and delete buttons. All of it is
 * derived from the snapshot, and the actions go through `controls.act` under the keys `run`,
 * `toggle` and `delete`, which also drive the busy states. Running ties in with the unsaved
 * settings: the open tab decides whether they are saved first or left alone.
 */
import { Pause, Play, Trash2 } from 'lucide-react';
import type { AutomationSnapshot } from '../../../../common/automations';
import { deleteAutomation, runAutomation, updateAutomation } from '../../../api/automations';
import { Button } from '../../../kit/button';
import { StatusPill } from '../../../kit/settings/status-pill';
import { showToast } from '../../../kit/toast';
import { counted } from '../../../lib/counted';
import { useRouter } from '../../../navigation/router';
import { EnabledBadge, ModeBadge, TriggerFailurePill } from '../../../widgets/automations/automation-badges';
import { nextRunSuffix, triggerTitle } from '../../../widgets/automations/automation-labels';
import { ChooseFirst } from '../../../widgets/drafts/draft-note';
import { RoomLink } from '../room-link';
import type { PanelProps } from './use-automation';
import type { DetailTab } from './use-detail-view';
import { useUnsavedSettings } from './use-unsaved-settings';

/**
 * The checks go from the broadest to the narrowest: paused, no triggers, none switched on, ended,
 * and last the normal case with the next time.
 */
function whenItRuns({ automation, triggers }: AutomationSnapshot): string {
  if (!automation.enabled) return 'Paused. Triggers do not fire until you resume this automation.';
  if (triggers.length === 0) return 'No trigger configured — runs only when started manually.';
  const on = triggers.filter(({ enabled }) => enabled);
  // A trigger that isn't manual is preferred for the title; a manual one is named only if nothing
  // else is on.
  const primary = on.find(({ kind }) => kind !== 'manual') ?? on[0];
  if (!primary) return 'Every trigger is switched off — runs only when started manually.';
  // `?? []` makes `flatMap` drop triggers without a next time, so the list holds real times only.
  const times = on.flatMap(({ nextRunAt }) => nextRunAt ?? []);
  // A schedule has ended when no enabled trigger has a next time. An enabled event trigger rules
  // that out, since it can still fire without a time of its own.
  const isOver = primary.kind === 'schedule' && times.length === 0 && on.every(({ kind }) => kind !== 'composio_event');
  if (isOver) return `${triggerTitle(primary)} · ended, no more runs`;
  // The title is the primary trigger's, but the time is the earliest of all enabled ones: 500 and
  // 300 give 300. The null branch matters because `Math.min()` without arguments is Infinity.
  return triggerTitle(primary) + nextRunSuffix(times.length > 0 ? Math.min(...times) : null);
}

interface Props extends PanelProps {
  openDrafts: number;
  tab: DetailTab;
  onOpenTab: (tab: DetailTab) => void;
}

export function AutomationHeader({ snapshot, controls, openDrafts, tab, onOpenTab }: Props) {
  const { automation, triggers, approvals, runsAs } = snapshot;
  // Only the first failing trigger gets a pill; the tab it opens is the triggers tab.
  const failing = triggers.find(({ failure }) => failure);
  // The parameter `tab` hides the prop of the same name: here it is the tab to open, not the one
  // that is open.
  const waiting = (tab: DetailTab, label: string) => (
    <button type="button" className="flex h-7 items-center rounded-full" onClick={() => onOpenTab(tab)}>
      <StatusPill dot tone="warning">
        {label}
      </StatusPill>
    </button>
  );
  return (
    <header className="mb-4 flex flex-wrap items-start justify-between gap-x-6 gap-y-3">
      <div className="min-w-0 flex-1 basis-72">
        <div className="flex min-h-8 flex-wrap items-center gap-x-2">
          <h1 dir="auto" className="mr-1 min-w-0 text-xl font-semibold break-words text-ink">
            {automation.name}
          </h1>
          <EnabledBadge enabled={automation.enabled} />
          <ModeBadge mode={automation.mode} />
          {failing && (
            <button type="button" className="flex h-7 items-center rounded-full" onClick={() => onOpenTab('triggers')}>
              <TriggerFailurePill trigger={failing} />
            </button>
          )}
          {openDrafts > 0 && waiting('drafts', `${counted(openDrafts, 'draft')} to send`)}
          {approvals.length > 0 && waiting('approvals', `${counted(approvals.length, 'approval')} waiting`)}
        </div>
        <p className="mt-0.5 break-words text-muted">
          {whenItRuns(snapshot)}
          {runsAs && ' · runs as '}
          {runsAs && <RoomLink {...runsAs}>{`${runsAs.agentLabel} in ${runsAs.roomName}`}</RoomLink>}
        </p>
      </div>
      <HeaderActions
        snapshot={snapshot}
        controls={controls}
        showsSettings={tab === 'overview'}
        onStarted={() => onOpenTab('runs')}
      />
    </header>
  );
}

function HeaderActions({
  snapshot,
  controls,
  showsSettings,
  onStarted,
}: PanelProps & { showsSettings: boolean; onStarted: () => void }) {
  const { id, name, enabled } = snapshot.automation;
  const { act, isBusy, confirm } = controls;
  const router = useRouter();
  const draft = useUnsavedSettings(snapshot, controls);
  // It runs what the person sees. Changes that lie on another tab, perhaps for days, wait there.
  const runNow = async () => {
    // Saving has to finish before the run is requested, or the run could start with the old
    // settings. If `save()` rejects, no run is requested.
    if (draft.isUnsent && showsSettings) await draft.save();
    const answer = await runAutomation(id, snapshot.runs[0]?.id);
    // `draft` is still the value from the render that was clicked, so `isUnsent` stays true after
    // a save. The check on `showsSettings` keeps the notice from appearing for changes that were
    // just sent.
    if (draft.isUnsent && !showsSettings) {
      showToast('This run goes by the saved settings. Your unsaved changes are still under Overview.');
    }
    return answer;
  };
  // Nothing is sent until the person confirms. The answer to the deletion is dropped with `then`,
  // and leaving the page is handed to `act` as its follow-up.
  const remove = async () => {
    if (
      !(await confirm(`Delete “${name}”?`, 'Delete', {
        text: 'Its run history will be removed, and so will drafts that wait.',
      }))
    )
      return;
    await act(
      'delete',
      () => deleteAutomation(id).then(() => undefined),
      () => router.replace('/automations'),
    );
  };
  return (
    <fieldset disabled={!snapshot.canManage} className="flex flex-wrap items-center gap-2">
      <span className="flex" title={enabled ? undefined : 'Resume to run this automation'}>
        <Button
          variant="primary"
          icon={Play}
          disabled={!enabled || (showsSettings && draft.isOvertaken)}
          busy={isBusy('run')}
          onClick={() => act('run', runNow, onStarted)}
        >
          Run now
        </Button>
      </span>
      <Button
        icon={enabled ? Pause : Play}
        disabled={isBusy('toggle')}
        onClick={() => act('toggle', () => updateAutomation(id, { enabled: !enabled }))}
      >
        {enabled ? 'Pause' : 'Resume'}
      </Button>
      <Button
        variant="danger"
        icon={Trash2}
        aria-label="Delete automation"
        title="Delete automation"
        className="w-8 px-0"
        busy={isBusy('delete')}
        onClick={remove}
      />
      {showsSettings && <ChooseFirst isOvertaken={draft.isOvertaken} where="below" />}
    </fieldset>
  );
}
