import { statfs } from 'node:fs/promises';
import { cpus, freemem, homedir, loadavg, totalmem, uptime } from 'node:os';
import type { MachineStats } from '../../common/worker';
import { displayPath } from './agent-tools';

/** Disk, memory and load of this machine; the disk is the one that holds the folder. */
export async function collectMachineStats(folder = homedir()): Promise<MachineStats> {
  // Windows knows no load average and gives zeros.
  const load = process.platform === 'win32' ? undefined : loadavg()[0];
  return {
    disk: await measureDisk(folder),
    memoryTotalBytes: totalmem(),
    memoryFreeBytes: freemem(),
    cpuCount: cpus().length,
    ...(load !== undefined && { loadAvg: load }),
    uptimeSec: Math.round(uptime()),
    reportedAt: Date.now(),
  };
}

async function measureDisk(folder: string): Promise<MachineStats['disk']> {
  try {
    const { bsize, blocks, bavail } = await statfs(folder);
    const totalBytes = bsize * blocks;
    if (!Number.isFinite(totalBytes) || totalBytes <= 0) return null;
    const freeBytes = Math.min(totalBytes, Math.max(0, bsize * bavail));
    return { path: displayPath(folder), totalBytes, freeBytes, usedBytes: totalBytes - freeBytes };
  } catch {
    return null;
  }
}
