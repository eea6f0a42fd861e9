import { CirclePause, CircleStop, MonitorOff, ShieldCheck } from 'lucide-react';
import { editOf, fingerprintsOf } from '../../../../common/fingerprint';
import { repoLabel } from '../../../../common/github-repo';
import {
  isActiveSwarmStatus,
  isTerminalSwarmStatus,
  type SwarmEndReason,
  type SwarmSnapshot,
  swarmPause,
} from '../../../../common/swarms';
import { updateSwarm } from '../../../api/swarms';
import { Markdown } from '../../../content/markdown/markdown';
import { Banner } from '../../../kit/banner';
import { Button } from '../../../kit/button';
import { Input } from '../../../kit/input';
import { cn } from '../../../lib/cn';
import { NO_TEXT, useDraft } from '../../../state/drafts';
import { useAwayHere } from '../../../state/worker-status';
import { DraftNote } from '../../../widgets/drafts/draft-note';
import { PausedNotice } from '../../../widgets/machines/paused-notice';
import { formatUsd } from '../model/swarm-formats';
import { CARD } from '../model/swarm-marks';
import type { SwarmControls } from './use-swarm';

const STOP_REASONS: Record<string, string> = {
  deadline: 'Stopped at the deadline.',
  max_cycles: 'Stopped after reaching the cycle cap.',
  stopped_by_user: 'Stopped manually.',
  completed: 'Finished — the verifier passed the report.',
} satisfies Record<SwarmEndReason, string>;

export const useApprovalNote = (swarmId: string) => useDraft(`swarm:${swarmId}:note`, NO_TEXT);

const BUDGET_RAISE = 1.5;

/** Cycles that still ran may have spent more than one raise gives, which would change nothing. */
function raisedBudget(budget: number, spent: number): number {
  const raised = Math.max(1, Math.ceil(budget * BUDGET_RAISE));
  return raised > spent ? raised : raisedBudget(raised, spent);
}

interface Props {
  snapshot: SwarmSnapshot;
  controls: SwarmControls;
  onOpenTab: (tab: 'board' | 'artifacts') => void;
  onChoosePlace: () => void;
}

/** Why the swarm isn't at work, and the way on. */
export function SwarmBanner(props: Props) {
  const { status, stopReason, obstacle, isMachineAway } = props.snapshot.swarm;
  // The rest can only be decided once it has a place again.
  if (obstacle) return <PlaceBanner {...props} />;
  if (isMachineAway && isActiveSwarmStatus(status)) return <AwayBanner {...props} />;
  if (status === 'awaiting_approval') return <BuildApproval {...props} />;
  if (status === 'paused') return <PauseBanner {...props} />;
  return isTerminalSwarmStatus(status) && stopReason ? <EndBanner {...props} /> : null;
}

function PlaceBanner({ snapshot: { swarm, canEdit }, onChoosePlace }: Props) {
  return (
    <Banner tone="warning" icon={MonitorOff} action={canEdit && <ChoosePlace onClick={onChoosePlace} />}>
      {swarm.obstacle}{' '}
      {swarm.status === 'draft'
        ? 'It can start elsewhere.'
        : 'All that it has found is kept, and it can go on elsewhere.'}
      {!canEdit && ' Its creator, or an owner or admin of the workspace, can choose where.'}
    </Banner>
  );
}

function AwayBanner({ snapshot: { swarm, canEdit }, onChoosePlace }: Props) {
  const away = useAwayHere(swarm.machineId);
  const choosePlace = canEdit && <ChoosePlace onClick={onChoosePlace} />;
  if (away === 'paused') return <PausedNotice>{choosePlace}</PausedNotice>;
  return (
    <Banner tone="neutral" icon={MonitorOff} action={choosePlace}>
      {swarm.machineName ?? 'Its machine'} is offline. The swarm goes on when it is back, and what its agents did there
      shows then.
    </Banner>
  );
}

const ChoosePlace = ({ onClick }: { onClick: () => void }) => (
  <Button size="sm" onClick={onClick}>
    Choose another place
  </Button>
);

function BuildApproval({ snapshot: { swarm, canEdit }, controls }: Props) {
  const draft = useApprovalNote(swarm.id);
  const note = draft.value.text;
  const isBusy = controls.busy.length > 0;
  const decide = async (action: 'approve' | 'reject') => {
    if (await controls.act(action, { note, editedFrom: fingerprintsOf(swarm, ['approvalNote']) }))
      draft.saved({ text: note });
  };
  return (
    <section aria-label="Build phase approval" className={cn(CARD, 'flex flex-col gap-3 border-warning-line p-4')}>
      <div className="flex gap-3">
        <span className="flex size-9 shrink-0 items-center justify-center rounded-md bg-warning-soft text-warning">
          <ShieldCheck size={16} />
        </span>
        <div className="min-w-0">
          <h2 className="font-medium text-ink">Build phase approval</h2>
          <p className="text-sm text-muted">
            Research is done. The orchestrator wants to prototype this on {repoLabel(swarm.repoUrl ?? '')} — on
            branches, ending in one pull request.
          </p>
        </div>
      </div>
      {swarm.approvalNote && <Markdown byAgent content={swarm.approvalNote} />}
      <DraftNote draft={draft} what="Unsent text" />
      {canEdit && (
        <div className="flex gap-2">
          <Input
            aria-label="Note for the swarm"
            placeholder="Optional note for the swarm"
            readOnly={isBusy}
            value={note}
            onChange={(event) => draft.change({ text: event.target.value })}
          />
          <Button variant="primary" disabled={isBusy} onClick={() => decide('approve')}>
            Approve build
          </Button>
          <Button disabled={isBusy} onClick={() => decide('reject')}>
            Keep researching
          </Button>
        </div>
      )}
    </section>
  );
}

function PauseBanner({ snapshot: { swarm, canEdit }, controls, onOpenTab, onChoosePlace }: Props) {
  const pause = swarmPause(swarm.stopReason);
  const budgetUsd = raisedBudget(swarm.budgetUsd, swarm.spentUsd);
  const raise = () => controls.saveSettings(() => updateSwarm(swarm.id, editOf(swarm, { budgetUsd }, swarm)));
  const action = (
    <>
      {pause?.endedBy === 'budget' && canEdit && (
        <Button size="sm" disabled={controls.busy.length > 0} onClick={raise}>
          Raise to {formatUsd(budgetUsd)}
        </Button>
      )}
      {pause?.endedBy === 'place' && canEdit && <ChoosePlace onClick={onChoosePlace} />}
      {pause?.endedBy === 'directive' && (
        <Button size="sm" onClick={() => onOpenTab('board')}>
          Open the board
        </Button>
      )}
    </>
  );
  return (
    <Banner tone="warning" icon={CirclePause} action={action}>
      {pause?.text ?? 'Paused.'}
    </Banner>
  );
}

function EndBanner({ snapshot: { swarm, artifacts }, onOpenTab }: Props) {
  const { status, stopReason = '' } = swarm;
  const action = artifacts.some(({ kind }) => kind === 'report') && (
    <Button size="sm" onClick={() => onOpenTab('artifacts')}>
      Read the report
    </Button>
  );
  const neutral = { icon: CircleStop, className: 'border-line bg-surface text-secondary' };
  return (
    <Banner tone="success" action={action} {...(status !== 'done' && neutral)}>
      {STOP_REASONS[stopReason] ?? `Ended: ${stopReason}`}
    </Banner>
  );
}
