/*
 * Draws a machine as a card with its title, status line, installed agent CLIs and meters for disk
 * and run slots. The outer component works out the status line on each render and hands it to a
 * memoized inner one, which is skipped while its props are equal in content. A click on the card
 * reports the machine's id through onOpen, and renaming goes through the title's editor to
 * onRename.
 */
import { type ComponentProps, memo } from 'react';
import { tooOldText } from '../../../common/agent-tools';
import type { Machine } from '../../../common/workspaces';
import { Progress } from '../../kit/progress';
import { cn } from '../../lib/cn';
import { isEqual } from '../../lib/keep-unchanged';
import { ModelProviderLogo } from '../../widgets/logos/model-provider-logo';
import { MachineAvatar } from '../../widgets/machines/machine-avatar';
import {
  accessLabel,
  connectionLabel,
  machineStatus,
  STATUS_TEXT,
  statusLine,
  toolFace,
} from '../../widgets/machines/machine-ui';
import { machineOsLabel } from '../../widgets/machines/machines';
import { diskMeter } from './disk-meter';
import { MachineTitle, type RenameMachine } from './machine-title';

interface Props {
  machine: Machine;
  isThisComputer?: boolean;
  onOpen: (id: string) => void;
  onRename: RenameMachine;
}

/**
 * Keyed by what machineStatus returns, so a new status needs an entry here.
 */
const DOTS = { online: 'animate-live bg-online', busy: 'bg-busy', offline: 'bg-offline' };

/** Every poll brings all machines as new objects, so a card compares by content. Its status line also ages by itself. */
export const MachineCard = (props: Props) => <Card line={statusLine(props.machine)} {...props} />;

/**
 * The line comes in as a prop so that a changed text makes isEqual fail and the card redraw, even
 * when the machine's own fields are as before. Worked out in here, it would stay as it was at the
 * last redraw.
 */
const Card = memo(function Card({ machine, line, isThisComputer = false, onOpen, onRename }: Props & { line: string }) {
  const status = machineStatus(machine);
  // For a personal machine this is null, which filter(Boolean) drops from the joined line below.
  // The tooltip text made from it further down is used by MachineTitle for team machines only.
  const access = machine.kind === 'team' ? accessLabel(machine) : null;
  const about = [machineOsLabel(machine.os), connectionLabel(machine), access].filter(Boolean).join(' · ');
  // The button covers the card but has no handler: its click, also one made by Enter or Space,
  // bubbles up to the div. The content blocks come later and are positioned, so they lie above the
  // button, and clicks on them reach the div as well unless stopped, as the name editor does. With
  // content-visibility the browser can skip drawing cards out of view, and takes 98px as the
  // height of one not drawn yet.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: keys press the button in it
    <div
      onClick={() => onOpen(machine.id)}
      className={cn(
        'relative flex min-w-0 flex-col justify-between gap-4 rounded-lg border bg-surface p-4 transition-colors duration-(--time-hover) [contain-intrinsic-size:auto_98px] [content-visibility:auto] hover:border-line-strong',
        machine.online ? 'border-line' : 'border-line/60',
      )}
    >
      {/* The card holds the name's editor and so can't be a button itself. */}
      <button
        type="button"
        aria-label={`${machine.name}, ${line}`}
        className="absolute inset-0 rounded-lg -outline-offset-2"
      />
      <div className="relative flex items-start gap-3">
        <MachineAvatar seed={machine.id} os={machine.os} status={status} size={56} />
        <div className="min-w-0 flex-1">
          <MachineTitle
            machine={machine}
            isThisComputer={isThisComputer}
            onRename={onRename}
            nameClassName="text-md font-semibold"
            teamTooltip={`Visible to: ${access}`}
          />
          <p title={about} className="truncate text-sm text-muted">
            {about}
          </p>
          <p className={cn('flex items-center gap-1.5 text-sm', STATUS_TEXT[status])}>
            <span className={cn('size-1.5 shrink-0 rounded-full', DOTS[status])} />
            {line}
          </p>
        </div>
      </div>
      <div className="relative flex flex-wrap items-end justify-between gap-3">
        <ToolTiles agents={machine.agents} />
        <Meters machine={machine} />
      </div>
    </div>
  );
}, isEqual);

/**
 * Tells two empty cases apart: an empty list means nothing was reported, a list with no installed
 * tool means none was found.
 */
function ToolTiles({ agents }: Pick<Machine, 'agents'>) {
  const installed = agents.filter((tool) => tool.installed);
  if (installed.length === 0) {
    return (
      <p className="text-sm text-muted">{agents.length > 0 ? 'No agent CLIs found' : 'Agents not reported yet'}</p>
    );
  }
  // The fields from toolFace are spread last and so win over the tool's own. The tooltip prefers
  // the text about a too old version, then name and version, then the name alone.
  return (
    <div className="flex gap-1">
      {installed
        .map((tool) => ({ ...tool, ...toolFace(tool) }))
        .map(({ id, name, logo, ...tool }) => (
          <span
            key={id}
            title={tooOldText(name, tool) || (tool.version ? `${name} · ${tool.version}` : name)}
            className={cn(
              'flex size-6.5 items-center justify-center rounded-md border bg-page',
              tool.tooOld ? 'border-warning' : 'border-line',
            )}
          >
            <ModelProviderLogo provider={logo} size={14} />
          </span>
        ))}
    </div>
  );
}

function Meters({ machine }: { machine: Machine }) {
  const { activeRuns, maxConcurrent } = machine;
  const disk = diskMeter(machine);
  // Runs above the limit count as full: 5 runs with a limit of 4 give 1.25, cut to 1. A limit of 0
  // would mean dividing by zero, so it gives 0.
  const capacity = maxConcurrent > 0 ? Math.min(1, activeRuns / maxConcurrent) : 0;
  // The disk meter is left out when diskMeter gives nothing. The slots bar has a minimum so that a
  // single run stays visible: 1 of 20 is 0.05 and is drawn as 0.08, while no runs draw 0. Its tone
  // turns to warning just when the capacity is 1.
  return (
    <div className="flex gap-3">
      {disk && (
        <Meter
          label="Disk"
          title={`${disk.used} used · ${disk.free} free of ${disk.total}`}
          text={`${disk.free} free`}
          textClass={disk.textClass}
          value={disk.value}
          tone={disk.tone}
          className="min-w-26"
        />
      )}
      <Meter
        label="Slots"
        title={`${activeRuns} of ${maxConcurrent} slots in use`}
        text={`${activeRuns}/${maxConcurrent}`}
        value={activeRuns > 0 ? Math.max(0.08, capacity) : 0}
        tone={capacity === 1 ? 'warning' : 'success'}
        className="min-w-15"
      />
    </div>
  );
}

type MeterProps = ComponentProps<typeof Progress> & { title: string; text: string; textClass?: string };

/**
 * What isn't named here goes on to Progress, so the label serves both the bar and the visible
 * text; className stays on the outer box.
 */
function Meter({ title, text, textClass, className, ...bar }: MeterProps) {
  return (
    <div title={title} className={className}>
      <p className="mb-1 flex justify-between gap-2 text-xs whitespace-nowrap">
        <span className="text-muted">{bar.label}</span>
        <span className={cn('text-secondary tabular-nums', textClass)}>{text}</span>
      </p>
      <Progress {...bar} />
    </div>
  );
}
