/** What the drawer tells of a machine without asking the server again. */
import type { ReactNode } from 'react';
import { installCommand, tooOldText } from '../../../../common/agent-tools';
import type { AgentToolInfo } from '../../../../common/worker';
import type { Machine } from '../../../../common/workspaces';
import { Progress } from '../../../kit/progress';
import { cn } from '../../../lib/cn';
import { ModelProviderLogo } from '../../../widgets/logos/model-provider-logo';
import { accessLabel, connectionLabel, timeAgo, toolFace } from '../../../widgets/machines/machine-ui';
import { formatBytes, formatUptime, machineOsLabel } from '../../../widgets/machines/machines';
import { CopyLine } from '../add/copyable-code';
import { diskMeter } from '../disk-meter';

interface Props {
  machine: Machine;
}

const NONE = '—';

function Facts({ facts }: { facts: Record<string, ReactNode> }) {
  return (
    <dl className="flex flex-col gap-1.5 text-ui">
      {Object.entries(facts).map(([label, value]) => (
        <div key={label} className="flex gap-3">
          <dt className="w-28 shrink-0 text-muted">{label}</dt>
          <dd className="min-w-0">{value}</dd>
        </div>
      ))}
    </dl>
  );
}

const Mono = ({ text, className }: { text: string; className?: string }) => (
  <span title={text} className={cn('block truncate font-mono text-sm', className)}>
    {text}
  </span>
);

export function MachineFacts({ machine }: Props) {
  return (
    <Facts
      facts={{
        System: [machineOsLabel(machine.os), machine.arch].filter(Boolean).join(' · '),
        'Connected via': connectionLabel(machine),
        ...(machine.kind === 'team' && {
          'Who can use it': accessLabel(machine),
          'API keys': machine.keyPolicy === 'team_keys' ? 'Team keys per run' : "The machine's own",
          Terminal: machine.terminalEnabled ? 'Members with access' : 'Admins only',
        }),
        Hostname: <Mono text={machine.hostname} />,
        'Parallel runs': `Up to ${machine.maxConcurrent}`,
        Added: timeAgo(machine.createdAt),
      }}
    />
  );
}

export function AgentTools({ machine: { agents, os } }: Props) {
  if (agents.length === 0) {
    return (
      <p className="text-sm text-muted">This worker doesn't report its agents yet — update it to see them here.</p>
    );
  }
  return agents.map((tool) => <ToolRow key={tool.id} tool={tool} os={os} />);
}

function ToolRow({ tool, os }: { tool: AgentToolInfo; os: string }) {
  const { id, installed, version, path, tooOld, update } = tool;
  const { name, logo } = toolFace(tool);
  const command = installed ? tooOld && update : installCommand(id, os);
  return (
    <div className={cn('flex flex-col gap-2', command && 'pb-2')}>
      <div className="flex items-center gap-3">
        <span className="relative flex size-8 shrink-0 items-center justify-center rounded-md border border-line bg-page">
          <ModelProviderLogo provider={logo} size={16} />
          <span
            className={cn(
              'absolute -right-0.5 -bottom-0.5 size-2 rounded-full ring-2 ring-raised',
              installed ? 'bg-success' : 'bg-control-strong',
            )}
          />
        </span>
        <div className="min-w-0 flex-1 basis-40">
          <p className="text-ui font-medium">
            {name} {!installed && <span className="ml-1 text-sm font-normal text-muted">Not installed</span>}
          </p>
          {installed && version && <p className="truncate text-xs text-muted">{version}</p>}
          {tooOld && <p className="text-sm text-warning-text">{tooOldText(name, { version, tooOld })}</p>}
        </div>
        {path && <Mono text={path} className="max-w-1/2 text-xs text-muted" />}
      </div>
      {command && <CopyLine command={command} />}
    </div>
  );
}

export function Storage({ machine }: Props) {
  const disk = diskMeter(machine);
  if (!disk)
    return <p className="text-sm text-muted">This worker doesn't report storage yet — update it to see free space.</p>;
  return (
    <>
      <p className="flex items-baseline justify-between tabular-nums">
        <span className="font-medium">{disk.free} free</span>
        <span className="text-sm text-muted">
          {disk.used} used of {disk.total}
        </span>
      </p>
      <Progress label="Disk" value={disk.value} tone={disk.tone} />
      <Mono text={disk.path} className="text-xs text-muted" />
      {disk.isLow && (
        <p className={cn('text-sm', disk.textClass)}>
          Low disk space — agents may fail to check out repos or write files here.
        </p>
      )}
    </>
  );
}

export function Resources({ machine: { stats } }: Props) {
  return (
    <Facts
      facts={{
        CPU: stats?.cpuCount ? `${stats.cpuCount} cores` : NONE,
        Load: stats?.loadAvg?.toFixed(2) ?? NONE,
        Memory: stats?.memoryTotalBytes
          ? `${formatBytes(stats.memoryFreeBytes)} free of ${formatBytes(stats.memoryTotalBytes)}`
          : NONE,
        Uptime: formatUptime(stats?.uptimeSec),
        Reported: stats ? timeAgo(stats.reportedAt) : NONE,
      }}
    />
  );
}
