import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { machineLink } from './link';
import { isOnline, machineById } from './machine';

/** Whether somebody's machine is away. One that was removed isn't, nor is what this server runs itself: null. */
export function isAway(ctx: ServerContext, machineId: string | null): boolean {
  const machine = machineId ? machineById(ctx.db, machineId) : undefined;
  return machine !== undefined && !machine.hosted_agent && !isOnline(ctx, machine.id);
}

/** Since when a machine isn't connected: at the longest since this server began to listen for it. */
export const awaySince = perServer((ctx) => {
  const startedAt = Date.now();
  const left = new Map<string, number>();
  const { events } = machineLink(ctx);
  events.on('ready', (machineId) => void left.delete(machineId));
  events.on('gone', (machineId) => void left.set(machineId, Date.now()));
  return (machineId: string): number => left.get(machineId) ?? startedAt;
});
