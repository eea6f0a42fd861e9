import { GitMerge } from 'lucide-react';
import { Button } from '../../kit/button';
import type { IntegrateButtonState } from '../agent-status/integrate-button-state';

interface Props {
  /** There is a pull request already. */
  hasPr?: boolean;
  state?: IntegrateButtonState;
  /** The agent that is being merged now. */
  queuedBehind?: string;
  /** Nobody else works on code in the room, so there is nothing to merge with. */
  singleAgent?: boolean;
  disabled?: boolean;
  /** The person has just asked for it. */
  busy?: boolean;
  compact?: boolean;
  onClick: () => void;
}

function textsOf({ hasPr, state, queuedBehind, singleAgent }: Omit<Props, 'onClick'>): [label: string, title: string] {
  if (state === 'merging') return ['Merging…', 'Integrator is merging this work'];
  if (state === 'queued') {
    return [
      'Queued',
      queuedBehind ? `Queued behind ${queuedBehind}’s integration` : 'Queued behind the current integration',
    ];
  }
  if (hasPr) {
    return [
      'Update PR',
      singleAgent
        ? 'Update this agent’s pull request to the base branch'
        : 'Queue a merge of this agent into the existing integration PR',
    ];
  }
  return singleAgent
    ? ['Open PR', 'Open a pull request from this agent’s branch to the base branch']
    : ['Integrate', 'Merge this agent into the integration branch and open a PR'];
}

/** Merges an agent's branch into the room's integration branch, or brings its pull request up to date. */
export function IntegrateButton({ state = 'idle', disabled = false, busy, compact = false, onClick, ...rest }: Props) {
  const [label, title] = textsOf({ state, ...rest });
  const isDisabled = disabled || state !== 'idle';
  return (
    // The button itself hears no pointer while it is disabled, when the reason matters most.
    <span title={title} className={isDisabled ? 'cursor-not-allowed' : undefined}>
      <Button icon={GitMerge} size={compact ? 'sm' : 'md'} busy={busy} disabled={isDisabled} onClick={onClick}>
        {label}
      </Button>
    </span>
  );
}
