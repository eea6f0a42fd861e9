import { Building2, LoaderCircle, MonitorOff } from 'lucide-react';
import { useEffect, useEffectEvent, useId } from 'react';
import { installCommand } from '../../../common/agent-tools';
import type { AgentBackendKind, AgentToolInfo } from '../../../common/worker';
import type { Machine } from '../../../common/workspaces';
import { Label } from '../../kit/label';
import { LongList } from '../../kit/long-list';
import { RadioRow } from '../../kit/radio-row';
import { cn } from '../../lib/cn';
import { Link } from '../../navigation/router';
import { useAwayHere } from '../../state/worker-status';
import { ModelProviderLogo } from '../../widgets/logos/model-provider-logo';
import { cloudBackendName } from '../../widgets/machines/agent-backends';
import { MachineAvatar } from '../../widgets/machines/machine-avatar';
import {
  machinesForWorkspace,
  machineUsable,
  pickDefaultMachine,
  rememberMachine,
} from '../../widgets/machines/machine-choice';
import { machineStatus, toolFace } from '../../widgets/machines/machine-ui';
import {
  diskStatus,
  formatBytes,
  machineHasBackend,
  machineOsLabel,
  machineToolForBackend,
  outdatedTool,
} from '../../widgets/machines/machines';

interface Props {
  /** All that the person may use; null while they load. */
  machines: readonly Machine[] | null;
  /** Why there are none, when they couldn't be loaded. */
  error?: string;
  backend: AgentBackendKind;
  value: string | null;
  onChange: (machineId: string | null) => void;
  orgId?: string;
  /** Tried first while nothing is chosen: the room's own machine. */
  preferred?: string | null;
}

type Row = { machine: Machine } | { heading: string; kind: Machine['kind'] };

/** The machines, with a heading for each kind once there are the team's as well. */
function rowsOf(machines: readonly Machine[]): Row[] {
  const rows: Row[] = [];
  const hasTeam = machines.some(({ kind }) => kind === 'team');
  for (const [i, machine] of machines.entries()) {
    const { kind } = machine;
    if (hasTeam && machines[i - 1]?.kind !== kind) {
      rows.push({ kind, heading: kind === 'team' ? 'Team machines' : 'Your machines' });
    }
    rows.push({ machine });
  }
  return rows;
}

/** Where a local agent runs. A machine that can't take it gives way to one that can. */
export function MachinePicker({ machines, error, backend, value, onChange, orgId, preferred }: Props) {
  const name = useId();
  const offered = machinesForWorkspace(machines ?? [], orgId);
  const usable = offered.filter((machine) => machineUsable(machine, backend)).map(({ id }) => id);

  const choose = useEffectEvent(() => {
    if (!machines || (value && usable.includes(value))) return;
    const next = pickDefaultMachine(offered, backend, value ?? preferred);
    if (next !== value) onChange(next);
  });
  const usableIds = usable.join(' ');
  // biome-ignore lint/correctness/useExhaustiveDependencies: another choice is only due when what can be chosen changes
  useEffect(choose, [usableIds, preferred, value]);

  if (!machines) {
    return (
      <div className="flex h-15 animate-late items-center gap-2 rounded-md border border-line px-3 text-sm text-muted">
        <LoaderCircle size={14} className="animate-spin" />
        Looking for your machines…
      </div>
    );
  }
  if (offered.length === 0) {
    return (
      <div className="flex items-center gap-3 rounded-lg border border-dashed border-line-strong px-4 py-3">
        <MonitorOff size={16} className="shrink-0 text-muted" />
        <div className="min-w-0 flex-1">
          <p className="text-ui font-medium text-ink">{error || 'No machines connected'}</p>
          <p className="text-sm text-muted">Open the Nuvra desktop app or run the CLI on a computer.</p>
        </div>
        <Link href="/machines" className="shrink-0 text-ui text-accent-text hover:underline">
          Add a machine
        </Link>
      </div>
    );
  }

  const rows = rowsOf(offered);
  return (
    <LongList
      role="radiogroup"
      aria-label="Where to run"
      className="max-h-66"
      count={rows.length}
      rowHeight={(index) => ('machine' in rows[index]! ? 66 : 28)}
      rowKey={(index) => {
        const row = rows[index]!;
        return 'machine' in row ? row.machine.id : row.heading;
      }}
      shown={value ? rows.findIndex((row) => 'machine' in row && row.machine.id === value) : undefined}
    >
      {(index) => {
        const row = rows[index]!;
        if (!('machine' in row)) {
          return (
            <Label className="flex h-full items-center gap-1.5">
              {row.kind === 'team' && <Building2 size={12} />}
              {row.heading}
            </Label>
          );
        }
        const { machine } = row;
        return (
          <RadioRow
            name={name}
            checked={machine.id === value}
            disabled={!usable.includes(machine.id)}
            onSelect={() => {
              rememberMachine(machine.id);
              onChange(machine.id);
            }}
            className="h-15"
          >
            <MachineLine machine={machine} backend={backend} />
          </RadioRow>
        );
      }}
    </LongList>
  );
}

/** Sentences have commands between backticks. */
const withCode = (text: string) =>
  text.split('`').map((part, index) =>
    index % 2 === 0 ? (
      part
    ) : (
      <code key={part} className="font-mono text-xs">
        {part}
      </code>
    ),
  );

function MachineLine({ machine, backend }: { machine: Machine; backend: AgentBackendKind }) {
  const { os, online, activeRuns, agents, stats, headless, client } = machine;
  const tool = machineToolForBackend(backend);
  const install = installCommand(tool, os);
  const free = stats?.disk && `${formatBytes(stats.disk.freeBytes)} free`;
  const isLow = ['low', 'critical'].includes(diskStatus(machine));
  const lacking =
    online &&
    (outdatedTool(machine, backend) ||
      (!machineHasBackend(machine, backend) &&
        `${cloudBackendName(backend)} isn't installed here.${install && ` Run \`${install}\``}`));
  const note = lacking || (online && isLow && `Low disk · ${free}`);
  const kind = headless ? 'Server' : client === 'desktop' ? 'Nuvra app' : 'CLI worker';
  const away = useAwayHere(machine.id) === 'paused' ? 'Paused' : 'Offline';
  const presence = !online ? away : activeRuns > 0 ? `${activeRuns} running` : 'Online';
  return (
    <>
      <MachineAvatar
        seed={machine.id}
        os={os}
        status={machineStatus(machine)}
        size={36}
        className="group-has-disabled:opacity-50"
      />
      <span className="min-w-0 flex-1">
        <span className="flex items-baseline gap-2">
          <span className="truncate text-ui font-medium text-ink group-has-disabled:text-muted">{machine.name}</span>
          <span className={cn('shrink-0 text-xs', online ? 'text-success-text' : 'text-faint')}>{presence}</span>
        </span>
        <span
          className={cn(
            'text-sm text-muted',
            // It ends with the command that helps.
            lacking ? 'line-clamp-2 leading-tight wrap-anywhere' : 'block truncate',
            note && 'text-warning-text',
          )}
        >
          {note ? withCode(note) : [machineOsLabel(os), kind, free].filter(Boolean).join(' · ')}
        </span>
      </span>
      {!lacking && <ToolTiles tools={agents.filter(({ installed }) => installed)} needed={tool} />}
    </>
  );
}

function ToolTiles({ tools, needed }: { tools: AgentToolInfo[]; needed: string }) {
  return (
    <span className="hidden shrink-0 gap-1 @md:flex">
      {tools.map(({ id, label, version }) => (
        <span
          key={id}
          title={version ? `${label} ${version}` : label}
          className={cn(
            'flex size-6 items-center justify-center rounded-sm border border-line bg-surface',
            id !== needed && 'opacity-60',
          )}
        >
          <ModelProviderLogo provider={toolFace({ id, label }).logo} size={12} />
        </span>
      ))}
    </span>
  );
}
