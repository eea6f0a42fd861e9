import type { Machine } from '../../../common/workspaces';
import { diskStatus, diskUsedFraction, formatBytes } from '../../widgets/machines/machines';

const LOOKS = {
  critical: { tone: 'danger', textClass: 'text-danger-text' },
  low: { tone: 'warning', textClass: 'text-warning-text' },
  ok: { tone: 'accent', textClass: '' },
  unknown: { tone: 'accent', textClass: '' },
} as const;

/** An empty disk still shows this much, so that its bar reads as one. */
const SLIVER = 0.02;

/** A machine's disk as card and drawer show it; null without a report. */
export function diskMeter(machine: Machine) {
  const disk = machine.stats?.disk;
  const share = diskUsedFraction(machine);
  if (!disk || share === null) return null;
  const status = diskStatus(machine);
  return {
    ...LOOKS[status],
    isLow: status !== 'ok',
    value: Math.max(SLIVER, share),
    path: disk.path,
    used: formatBytes(disk.usedBytes),
    free: formatBytes(disk.freeBytes),
    total: formatBytes(disk.totalBytes),
  };
}
