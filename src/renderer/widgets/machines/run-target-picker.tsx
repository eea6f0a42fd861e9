/*
 * Offers the cloud and the given machines as one group of radio rows. The caller owns the choice:
 * `value` decides which row is checked, and a click is only passed to `onChange`. For each
 * machine, `unavailable` gives a reason or "", and that one string disables the row, becomes its
 * tooltip and takes the place of its count of runs. Notes around the list tell of paused local
 * agents, of a chosen machine that isn't listed, and of an empty list.
 */
import { Cloud } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import type { Machine } from '../../../common/workspaces';
import { Badge } from '../../kit/badge';
import { LongList } from '../../kit/long-list';
import { RadioRow } from '../../kit/radio-row';
import { cn } from '../../lib/cn';
import { Link } from '../../navigation/router';
import { MachineAvatar } from './machine-avatar';
import { machineStatus } from './machine-ui';
import { PausedNotice } from './paused-notice';
import { unavailable } from './run-target';

interface Props {
  /** Null while they load. */
  machines: readonly Machine[] | null;
  /**
   * It doesn't change which rows are shown, just which machines can be picked and the reason given
   * for the others.
   */
  backend: string;
  /**
   * A machine's id, or null for the cloud, which is a real choice and not a missing one.
   */
  value: string | null;
  onChange: (target: string | null) => void;
  label?: string;
  /** What stands under "Cloud". */
  cloudLine?: string;
  className?: string;
}

/** Where background work runs: in the cloud or on one of the workspace's machines. */
export function RunTargetPicker({
  machines,
  backend,
  value,
  onChange,
  label = 'Run on',
  cloudLine = 'Hosted agent · opens a PR',
  className,
}: Props) {
  // Radio inputs with the same name form one group, so each picker on a page needs its own.
  const name = useId();
  // Undefined while the machines load, so the note below doesn't flash up. With an empty list
  // `every` is true, so a chosen machine counts as unlisted and its note replaces the one about
  // having no machines yet.
  const isUnlisted = value !== null && machines?.every(({ id }) => id !== value);
  // The chosen row stays enabled even when there is a reason against it, so a machine that went
  // offline after being picked still shows as the current choice. Once another row is chosen, it
  // can't be picked again until the reason is gone.
  const row = (target: string | null, reason: string, picture: ReactNode, title: ReactNode, line: string) => (
    <RadioRow
      name={name}
      checked={value === target}
      disabled={reason !== '' && value !== target}
      title={reason || undefined}
      onSelect={() => onChange(target)}
      className="h-12"
    >
      {picture}
      <span className="min-w-0 flex-1">
        <span className="flex min-w-0 items-center gap-1.5 text-ui font-medium text-ink group-has-disabled:text-muted">
          {title}
        </span>
        <span className={cn('block truncate text-sm text-muted', reason && 'text-warning-text')}>{line}</span>
      </span>
    </RadioRow>
  );

  return (
    <div className={className}>
      <p className="mb-1.5 text-ui font-medium text-secondary">{label}</p>
      <div className="mb-1.5 empty:hidden">
        <PausedNotice among={machines} />
      </div>
      <LongList
        role="radiogroup"
        aria-label={label}
        className="max-h-66"
        count={1 + (machines?.length ?? 0)}
        rowHeight={() => 54}
        rowKey={(index) => machines?.[index - 1]?.id ?? ''}
      >
        {(index) => {
          // Row 0 is the cloud, so the machines are shifted by one: row 3 shows machines[2]. Index
          // -1 finds nothing, and neither does any index while the list is null, when the count is
          // 1; both lead to the cloud row.
          const machine = machines?.[index - 1];
          if (!machine) {
            const picture = (
              <span className="flex size-7 shrink-0 items-center justify-center rounded-md border border-line bg-surface text-secondary">
                <Cloud size={14} />
              </span>
            );
            // The empty reason means that the cloud row is never disabled here.
            return row(null, '', picture, 'Cloud', cloudLine);
          }
          // For example "Offline", which then stands where "1/4 running" would.
          const reason = unavailable(machine, backend);
          return row(
            machine.id,
            reason,
            <MachineAvatar
              seed={machine.id}
              os={machine.os}
              status={machineStatus(machine)}
              size={28}
              className="group-has-disabled:opacity-50"
            />,
            <>
              <span className="truncate">{machine.name}</span>
              {machine.kind === 'team' && <Badge className="h-4 px-1.5 uppercase">Team</Badge>}
            </>,
            reason || `${machine.activeRuns}/${machine.maxConcurrent} running`,
          );
        }}
      </LongList>
      {isUnlisted && (
        <p className="mt-1 text-sm text-muted">
          The chosen machine isn’t in this list: it is somebody else’s, or was removed.
        </p>
      )}
      {machines?.length === 0 && !isUnlisted && (
        <p className="text-sm text-muted">
          No machines yet — add one on the{' '}
          <Link href="/machines" className="text-accent-text hover:underline">
            Machines page
          </Link>{' '}
          to run here.
        </p>
      )}
    </div>
  );
}
