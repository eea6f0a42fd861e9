/** The team's memory: what agents are told before they work. */

/** Which memories one run of an agent was given. */
export interface MemoryReceipt {
  id: string;
  runKind: string;
  /** For a run in a room: the room's id. */
  runRef: string;
  agentId?: string;
  createdAt: number;
  memoryIds: string[];
  titles: string[];
  /** The scopes that were searched. */
  tags: string[];
  chars: number;
  profileAt?: number;
  /** Memory in one of its scopes has changed since. */
  stale: boolean;
  queryHash: string;
  requestIds: string[];
}
