/*
 * Renders the top of a swarm's card view, from the status and buttons down to the phases and the
 * budget. What it shows comes from the snapshot, except for the workspace's name, which is looked
 * up in the orgs store. Clicks go out through the callbacks and the controls, and the controls'
 * busy list comes back to mark what is pending. Whether the person may edit is checked once in
 * SwarmHeader, so LifecycleButtons relies on being rendered for editors alone.
 */
import { Download, GitBranch, GitPullRequest, Pause, Play, Settings2, Square } from 'lucide-react';
import { repoLabel } from '../../../../common/github-repo';
import {
  canPauseSwarm,
  canResumeSwarm,
  canStartSwarm,
  canStopSwarm,
  isTerminalSwarmStatus,
  type Swarm,
  type SwarmAction,
  type SwarmSnapshot,
} from '../../../../common/swarms';
import { Button } from '../../../kit/button';
import { IconButton } from '../../../kit/icon-button';
import { counted } from '../../../lib/counted';
import { Link } from '../../../navigation/router';
import { useOrgs } from '../../../state/orgs-store';
import { RelativeTime } from '../model/relative-time';
import { deadlineText } from '../model/swarm-formats';
import {
  BudgetMeter,
  MachineTag,
  ModelChip,
  PhaseStepper,
  StatusPill,
  type SwarmLayout,
  SwarmViewToggle,
} from '../model/swarm-marks';
import type { SwarmControls } from './use-swarm';

interface Props {
  snapshot: SwarmSnapshot;
  controls: SwarmControls;
  onLayoutChange: (layout: SwarmLayout) => void;
  isSettingsOpen: boolean;
  onToggleSettings: () => void;
}

export function SwarmHeader({ snapshot, controls, onLayoutChange, isSettingsOpen, onToggleSettings }: Props) {
  const { swarm, canEdit } = snapshot;
  // Looks for the export alone, so a pending pause doesn't change this button's label. The other
  // way round, a pending export does disable the lifecycle buttons, because they ask whether the
  // list is empty.
  const isExporting = controls.busy.includes('export');
  return (
    <header className="flex flex-col gap-2">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        <StatusPill status={swarm.status} />
        <SwarmViewToggle value="cards" onChange={onLayoutChange} />
        <div className="ml-auto flex gap-2">
          <Button
            icon={Download}
            busy={isExporting}
            title="Zip of the mission, agents, transcripts, board, questions, tasks, hypotheses, ledger, artifacts, and activity"
            onClick={controls.exportAll}
          >
            {isExporting ? 'Exporting…' : 'Export'}
          </Button>
          {canEdit && <LifecycleButtons swarm={swarm} controls={controls} />}
          {canEdit && (
            <IconButton
              icon={Settings2}
              label="Swarm settings"
              aria-pressed={isSettingsOpen}
              onClick={onToggleSettings}
            />
          )}
        </div>
      </div>
      <h1 dir="auto" className="text-xl font-semibold break-words text-ink">
        {swarm.title}
      </h1>
      <Facts swarm={swarm} />
      <div className="flex flex-wrap items-end gap-x-8 gap-y-2">
        <PhaseStepper swarm={swarm} />
        <div className="ml-auto max-w-64 flex-1 basis-40">
          <BudgetMeter spent={swarm.spentUsd} budget={swarm.budgetUsd} />
        </div>
      </div>
    </header>
  );
}

function Facts({ swarm }: { swarm: Swarm }) {
  // A timeLeftMs means that the swarm's clock stands still: the deadline is then worded from the
  // time left, so 18,000,000 ms reads "in 5h, standing still" however long that lasts. Without it,
  // RelativeTime counts towards deadlineAt. A swarm in a terminal status shows no deadline.
  const { orgId, repoUrl, deadlineAt, timeLeftMs, creatorName, runnerName } = swarm;
  // A swarm without an orgId belongs to the personal workspace. If the store has no match, the
  // label falls back to "Team" or "Personal", depending on the orgId.
  const workspace = useOrgs().find(({ id, isPersonal }) => (orgId ? id === orgId : isPersonal));
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5 text-sm text-muted">
      <span>{workspace?.name ?? (orgId ? 'Team' : 'Personal')}</span>
      <ModelChip modelId={swarm.modelId} backend={swarm.backend} />
      <MachineTag machineId={swarm.machineId} machineName={swarm.machineName} />
      {repoUrl && (
        <span className="flex items-center gap-1">
          <GitBranch size={12} />
          {repoLabel(repoUrl)}
        </span>
      )}
      {swarm.prUrl && (
        <Link href={swarm.prUrl} className="flex items-center gap-1 text-accent-text hover:underline">
          <GitPullRequest size={12} />
          Pull request #{swarm.prUrl.split('/').at(-1)}
        </Link>
      )}
      <span className="tabular-nums">{counted(swarm.cyclesDone, 'cycle')}</span>
      {!!deadlineAt && !isTerminalSwarmStatus(swarm.status) && (
        <span>
          deadline{' '}
          {timeLeftMs === undefined ? <RelativeTime time={deadlineAt} /> : `${deadlineText(swarm)}, standing still`}
        </span>
      )}
      {creatorName && <span>by {creatorName}</span>}
      {runnerName && <span>run by {runnerName}</span>}
    </div>
  );
}

/**
 * An obstacle hides Start and Resume but leaves Pause and Stop, so a swarm that is held up can
 * still be halted. Stop calls the controls' own stop, which asks for confirmation first, while the
 * other three send their action at once.
 */
function LifecycleButtons({ swarm: { status, obstacle }, controls }: { swarm: Swarm; controls: SwarmControls }) {
  const { busy, act, stop } = controls;
  // One pending operation disables all four buttons, but its own button alone appears busy. With
  // busy at ['pause'], Pause gets busy and disabled, while Stop gets just disabled.
  const state = (action: SwarmAction) => ({ busy: busy.includes(action), disabled: busy.length > 0 });
  return (
    <>
      {!obstacle && canStartSwarm(status) && (
        <Button variant="primary" icon={Play} {...state('start')} onClick={() => act('start')}>
          Start
        </Button>
      )}
      {!obstacle && canResumeSwarm(status) && (
        <Button variant="primary" icon={Play} {...state('resume')} onClick={() => act('resume')}>
          Resume
        </Button>
      )}
      {canPauseSwarm(status) && (
        <Button icon={Pause} {...state('pause')} onClick={() => act('pause')}>
          Pause
        </Button>
      )}
      {canStopSwarm(status) && (
        <Button variant="danger" icon={Square} {...state('stop')} onClick={stop}>
          Stop
        </Button>
      )}
    </>
  );
}
