import { isCliBackend } from '../../../common/agent-tools';
import type { RoomAgent } from '../../../common/rooms';

/** Where an agent's shells run when it works on a connected machine. */
export interface MachineTerminal {
  agentId: string;
  machineId: string;
  machineName?: string;
  cwd?: string;
}

type Agent = RoomAgent | null | undefined;

const hasLocalFolder = (agent: RoomAgent) => agent.runtime === 'local' && agent.hasRepo !== false;

/** Its tool runs on the workspace's server, where people can use it in a terminal. */
export const isSandboxAgent = (agent: Agent): boolean => agent?.runtime === 'cloud' && isCliBackend(agent.backend);

/** It has git and files to show. */
export const isWorkspaceAgent = (agent: Agent): boolean =>
  isSandboxAgent(agent) || Boolean(agent && hasLocalFolder(agent) && (agent.repoPath || agent.machineId));

/** Where the agent's folder is, unless that is a computer of this person's own. */
export function computerOf(agent: Agent, userId: string | undefined): string | undefined {
  const { machineOwner: owner, machineName } = agent ?? {};
  if (!owner) return machineName;
  return owner.userId === userId ? undefined : `${owner.name}’s computer (${machineName})`;
}

export function machineTerminalOf(agent: Agent): MachineTerminal | null {
  if (!agent?.machineId || !hasLocalFolder(agent)) return null;
  return { agentId: agent.id, machineId: agent.machineId, machineName: agent.machineName, cwd: agent.repoPath };
}
