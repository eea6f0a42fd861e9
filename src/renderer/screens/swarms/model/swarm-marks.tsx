/** The small pieces that all swarm screens show. */

import { Box, Check, LayoutGrid } from 'lucide-react';
import type { ReactNode } from 'react';
import { AGENT_BACKENDS, AGENT_TOOLS } from '../../../../common/agent-tools';
import type { Swarm, SwarmStatus } from '../../../../common/swarms';
import { Badge } from '../../../kit/badge';
import { Label } from '../../../kit/label';
import { Progress } from '../../../kit/progress';
import { Segmented } from '../../../kit/segmented';
import { cn } from '../../../lib/cn';
import { ModelProviderLogo } from '../../../widgets/logos/model-provider-logo';
import { cloudBackendLogo, cloudBackendName, toolNames } from '../../../widgets/machines/agent-backends';
import { MachineAvatar } from '../../../widgets/machines/machine-avatar';
import { formatSwarmModelLabel, formatUsd, ratioOf } from './swarm-formats';
import { type AuthorRole, phaseSteps, roleMeta, STATUS_META, TONE_TEXT } from './swarm-meta';

export const CARD = 'rounded-lg border border-line bg-surface';
export const FLOATING_PANEL = 'pointer-events-auto min-w-0 rounded-lg border border-line bg-raised shadow-pop';

/**
 * The min-w-0 and shrink let a tag get narrower than its text, which the truncate inside then cuts
 * off.
 */
const TAG = 'max-w-56 min-w-0 shrink border border-line bg-surface text-secondary';

/**
 * Takes its colour from the surrounding text through bg-current. Hidden from screen readers, since
 * the label beside it says the same.
 */
export const Dot = ({ live }: { live?: boolean }) => (
  <span aria-hidden className={cn('size-1.5 rounded-full bg-current', live && 'animate-live')} />
);

export function StatusPill({ status }: { status: SwarmStatus }) {
  // A status that STATUS_META doesn't know is shown by its raw name in a neutral tone, with a
  // still dot, instead of failing on the destructuring.
  const { label, tone, live } = STATUS_META[status] ?? { label: status, tone: 'neutral' };
  return (
    <Badge tone={tone} className="gap-1.5">
      <Dot live={live} />
      {label}
    </Badge>
  );
}

interface ModelChipProps extends Pick<Swarm, 'modelId' | 'backend'> {
  className?: string;
}

/**
 * A missing backend counts as 'cursor', whose name is left out of the visible text: such a chip
 * reads just "Auto", another one its backend's name, a dot and the model. The tooltip names both,
 * with the model id in full, because the visible label drops the part before the last slash and
 * shortens long names.
 */
export function ModelChip({ modelId, backend = 'cursor', className }: ModelChipProps) {
  const name = cloudBackendName(backend);
  const model = formatSwarmModelLabel(modelId);
  return (
    <Badge title={`${name} · ${modelId && modelId !== 'auto' ? modelId : 'Auto'}`} className={cn(TAG, className)}>
      <ModelProviderLogo provider={cloudBackendLogo(backend)} size={10} />
      <span className="truncate">{backend === 'cursor' ? model : `${name} · ${model}`}</span>
    </Badge>
  );
}

/**
 * Renders nothing for a swarm without a machineId. If just the name is missing, it reads "on a
 * machine". The avatar is seeded with the id, so renaming the machine doesn't alter the seed.
 */
export function MachineTag({ machineId, machineName }: Pick<Swarm, 'machineId' | 'machineName'>) {
  if (!machineId) return null;
  const name = machineName || 'a machine';
  return (
    <Badge title={`Runs on ${name}`} className={cn(TAG, 'pl-1')}>
      <MachineAvatar seed={machineId} os="linux" size={16} />
      <span className="truncate">on {name}</span>
    </Badge>
  );
}

export function BudgetMeter({ spent, budget, compact }: { spent: number; budget: number; compact?: boolean }) {
  // Capped at 1, so spending 12 of 10 fills the bar just as 10 of 10 does, and both are 'danger'.
  // From 0.8 on, such as 8 of 10, it is 'warning'. A budget of 0 gives a ratio of 0 and thus an
  // empty 'accent' bar.
  const ratio = ratioOf(spent, budget);
  const bar = (
    <Progress label="Budget" value={ratio} tone={ratio >= 1 ? 'danger' : ratio >= 0.8 ? 'warning' : 'accent'} />
  );
  const figures = (
    <span className="whitespace-nowrap tabular-nums">
      <span className={cn(!compact && 'font-medium text-ink')}>{formatUsd(spent)}</span> / {formatUsd(budget)}
    </span>
  );
  // The compact form, used in list rows, has a fixed width and drops the visible word "Budget".
  // The bar still carries it as its label.
  if (compact) {
    return (
      <div className="flex w-26 shrink-0 flex-col gap-1 pt-1 text-2xs text-muted">
        {bar}
        {figures}
      </div>
    );
  }
  return (
    <div className="flex w-full flex-col gap-1.5 text-sm text-muted">
      <div className="flex justify-between gap-4">Budget {figures}</div>
      {bar}
    </div>
  );
}

/**
 * Keyed by the state that phaseSteps gives each step, so a new state needs a look here.
 */
const STEP_LOOKS = {
  finished: 'text-secondary',
  current: 'rounded-full bg-accent-soft px-2 font-medium text-accent-text',
  later: 'text-faint',
};

/**
 * Each connecting line belongs to the step on its right, so the first step has none, and a line is
 * faint exactly when it leads to a step still to come. Labels serve as React keys and must
 * therefore differ within one swarm.
 */
export function PhaseStepper({ swarm }: { swarm: Swarm }) {
  return (
    <ol aria-label="Phases" className="flex flex-wrap items-center gap-2 text-xs">
      {phaseSteps(swarm).map(({ label, state }, index) => (
        <li key={label} aria-current={state === 'current' ? 'step' : undefined} className="flex items-center gap-2">
          {index > 0 && (
            <span aria-hidden className={cn('h-px w-4', state === 'later' ? 'bg-line' : 'bg-line-strong')} />
          )}
          <span className={cn('flex h-5 items-center gap-1', STEP_LOOKS[state])}>
            {state === 'finished' && <Check size={12} strokeWidth={2} aria-label="Finished" className="text-success" />}
            {label}
          </span>
        </li>
      ))}
    </ol>
  );
}

export type SwarmLayout = 'cards' | 'scene';

/**
 * The "as const" keeps the values as literals, so that they match SwarmLayout rather than widening
 * to string.
 */
const LAYOUTS = [
  { value: 'cards', label: 'Cards', icon: LayoutGrid },
  { value: 'scene', label: '3D', icon: Box },
] as const;

export function SwarmViewToggle(props: { value: SwarmLayout; onChange: (layout: SwarmLayout) => void }) {
  return <Segmented label="Swarm view" options={LAYOUTS} {...props} />;
}

export function RoleBadge({ of: role }: { of: AuthorRole }) {
  const { label, tone, text } = roleMeta(role);
  return (
    <Badge tone={tone} className={text}>
      {label}
    </Badge>
  );
}

/**
 * The role as coloured text without a badge. A role's own text class wins over the colour of its
 * tone.
 */
export function RoleName({ of: role }: { of: AuthorRole }) {
  const { label, tone, text } = roleMeta(role);
  return <span className={text ?? TONE_TEXT[tone]}>{label}</span>;
}

/** Stands behind a sum that holds what some of these tools spent, where one doesn't tell its price. */
export function EstimatedHint({ backends }: { backends: readonly string[] }) {
  // Filters the known backends rather than the given list, so three agents on the same backend
  // name it once, and the order doesn't depend on the agents. Strings that aren't known backends
  // are ignored.
  const estimated = AGENT_BACKENDS.filter((each) => AGENT_TOOLS[each].spendIsEstimated && backends.includes(each));
  // No hint if none of the given backends estimates its spend.
  if (estimated.length === 0) return null;
  return (
    <span
      title={`${toolNames('and', estimated)} spend is estimated from token counts`}
      className="text-xs font-normal text-faint"
    >
      {' '}
      est.
    </span>
  );
}

/**
 * Holds no state: the caller flips isOpen in onToggle, and aria-expanded and the wording follow
 * from it.
 */
export function ShowMore({ isOpen, onToggle }: { isOpen: boolean; onToggle: () => void }) {
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onToggle}
      className="h-7 text-sm text-accent-text hover:underline"
    >
      {isOpen ? 'Show less' : 'Show more'}
    </button>
  );
}

/** A part of a drawer or of an opened row under its small heading. */
export function Titled({ title, className, children }: { title: string; className?: string; children: ReactNode }) {
  return (
    <section className={cn('flex min-w-0 flex-col gap-1.5', className)}>
      <h3>
        <Label>{title}</Label>
      </h3>
      {children}
    </section>
  );
}
