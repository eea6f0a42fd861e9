/** Where the page's storage keeps the terminals of an agent. */

export const sandboxTerminalsKey = (roomId: string, agentId: string): string =>
  `plove-sandbox-terminals:${roomId}:${agentId}`;

export const machineTerminalsKey = (machineId: string, agentId?: string): string =>
  `plove-machine-terminals:${machineId}:${agentId || 'machine'}`;

/** In the session's storage: "1" while the agent's conversation waits to go on in its terminal. */
export const continueInTerminalKey = (agentId: string): string => `plove-continue-terminal:${agentId}`;

/** The most terminals that one view opens on a machine. */
export const MAX_TABS = 8;
