import { cpuUsage } from 'node:process';

/** The milliseconds that this process computes for `work`. Unlike the clock, it ignores how busy the computer is. */
export function cpuTimeOf(work: () => unknown): number {
  const before = cpuUsage();
  work();
  return cpuUsage(before).user / 1000;
}
