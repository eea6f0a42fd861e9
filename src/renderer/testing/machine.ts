import type { Machine } from '../../common/workspaces';

/** A machine that is online and has told nothing more. */
export const testMachine = (id: string, more: Partial<Machine> = {}): Machine => ({
  id,
  name: id,
  kind: 'personal',
  os: 'linux',
  arch: 'x64',
  hostname: id,
  client: 'cli',
  headless: false,
  online: true,
  lastSeenAt: 0,
  createdAt: 0,
  activeRuns: 0,
  maxConcurrent: 4,
  agents: [],
  stats: null,
  allowedRoots: [],
  visibility: 'everyone',
  memberIds: [],
  keyPolicy: 'machine',
  terminalEnabled: false,
  canManage: true,
  ...more,
});
