/** The team's memory: what agents are told before they work, and what they learn. */

/** In the order of every chooser and filter. */
export const MEMORY_KINDS = ['goal', 'decision', 'constraint', 'discovery', 'handoff', 'feedback', 'note'] as const;
export type MemoryKind = (typeof MEMORY_KINDS)[number];

export const MEMORY_SCOPES = ['shared', 'room', 'user', 'repo', 'issue', 'swarm', 'agent'] as const;
export type MemoryScope = (typeof MEMORY_SCOPES)[number];

export type MemoryStatus = 'active' | 'proposed' | 'archived';

export type MemorySource =
  | 'human'
  | 'agent_proposed'
  | 'auto_run'
  | 'chat_ingest'
  | 'handoff'
  | 'issue_outcome'
  | 'swarm_summary'
  | 'connector'
  | 'migration'
  | 'dream'
  | 'feature'
  | 'digest';

/** What counts as learned automatically. Whoever reads such a memory may forget it. */
export const AUTO_SOURCES: readonly MemorySource[] = [
  'auto_run',
  'issue_outcome',
  'swarm_summary',
  'agent_proposed',
  'connector',
  'chat_ingest',
];

/** What the editor offers. A longer text that exists is kept. */
export const MAX_MEMORY_TITLE = 160;
export const MAX_MEMORY_CONTENT = 8000;

/** Stands in a receipt for a memory that its reader may not read. */
export const PRIVATE_MEMORY_TITLE = 'Private memory';

/** Older servers name only the id and the texts. */
export type MemoryWording = Required<Pick<MemoryItem, 'id' | 'title' | 'content'>> &
  Pick<MemoryItem, 'createdByName' | 'editedByName' | 'whyProposed' | 'supersedesId' | 'evidenceRefs'> &
  Partial<Pick<MemoryItem, 'createdAt'>>;

export interface MemoryItem {
  id: string;
  /** An agent wrote the text, also where a person put it in force. */
  isByAgent?: boolean;
  title: string;
  /** Markdown. Lists leave it out. */
  content?: string;
  preview: string;
  kind: MemoryKind;
  scope: MemoryScope;
  /** The id of the room, issue or swarm, or the repository's key. */
  scopeId?: string;
  repoUrl?: string;
  status: MemoryStatus;
  /** Of a proposal, whose words made it one. */
  whyProposed?: string;
  /** Of a proposal, others that seem to say the same, or what was so before. People pick the one that holds. */
  wordings?: MemoryWording[];
  pinned: boolean;
  source: MemorySource;
  /** Anything but "done" is still being indexed. */
  ingestStatus?: string;
  createdByUserId?: string;
  createdByAgentId?: string;
  createdByName?: string;
  /** Who has changed its words last, unless its author did. */
  editedByName?: string;
  usedInRuns: number;
  /** "memory:", "room:", "issue:" or "swarm:" with an id, a web address, or any text. */
  evidenceRefs?: string[];
  supersedesId?: string;
  supersededById?: string;
  createdAt: number;
  updatedAt: number;
}

/** An active memory, or a document of the outside service, that says nearly what a proposal says. */
export interface SimilarMemoryHit {
  id: string;
  title?: string;
  text: string;
  /** From 0 to 1. */
  similarity: number;
  memoryId?: string;
  /** Of the memory. */
  updatedAt?: number;
}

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

/** How one message wants its run's memory chosen. */
export interface MemoryOverride {
  excludeIds?: string[];
  onlyRoom?: boolean;
  /** The sender's personal memories are in unless this is false. */
  includePersonal?: boolean;
}

export type AutoMemory = 'auto' | 'off';

export interface RoomAutoMemoryPolicy {
  policy: AutoMemory;
  orgPolicy: AutoMemory;
  /** Whether this room's space chat is captured. */
  spaceCapture: boolean;
}

/** What a workspace's owners and admins choose. */
export interface BrainOptions {
  dreamingMode: 'dynamic' | 'instant';
  autoMemory: AutoMemory;
  spaceCapture: boolean;
  archivePolicy: 'exclude' | 'delete';
  searchLimit: number;
  searchThreshold: number;
  budgetChars: number;
  includeProfiles: boolean;
  rerank: boolean;
  connectorsEnabled: boolean;
}

/** A number outside these is stored as the nearest bound. */
export const BRAIN_BOUNDS = {
  searchLimit: { min: 1, max: 30 },
  searchThreshold: { min: 0, max: 0.95 },
  budgetChars: { min: 800, max: 40_000 },
} as const;

export interface BrainSettings extends BrainOptions {
  supermemoryConfigured: boolean;
  /** "org" with the workspace's own Supermemory key, which connectors and the webhook need. */
  keySource: 'org' | 'server';
  keyHint: string;
  /** How often memory has changed. */
  epoch: number;
  /** 0 before the first change. */
  epochUpdatedAt: number;
}

export interface BrainUsage {
  month: string;
  total: number;
  operations: Record<string, number>;
}

export interface MemoryRepo {
  repoKey: string;
  repoUrl?: string;
  count: number;
}

export interface KnowledgeOverview {
  /** `byScope` and `byKind` count the active ones. */
  counts: {
    active: number;
    proposed: number;
    byScope: Partial<Record<MemoryScope, number>>;
    byKind: Partial<Record<MemoryKind, number>>;
  };
  usage: BrainUsage;
  settings: BrainSettings;
  repos: MemoryRepo[];
  recentReceipts: MemoryReceipt[];
}

export interface MemoryGraphNode {
  /** Of a memory's node, the memory's id. */
  id: string;
  kind: 'scope' | MemoryKind;
  scope: MemoryScope;
  label: string;
  weight: number;
  status: MemoryStatus;
  pinned: boolean;
}

export interface MemoryGraphEdge {
  from: string;
  to: string;
  rel: 'in_scope' | 'supersedes' | 'evidence' | 'same_repo';
}

export interface MemoryGraphData {
  nodes: MemoryGraphNode[];
  edges: MemoryGraphEdge[];
  /** How many memories qualify; of many, only some have a node. */
  total: number;
}

export interface BrainAuditEntry {
  id: string;
  action: string;
  actorName?: string;
  actorUserId?: string;
  target?: string;
  createdAt: number;
}
