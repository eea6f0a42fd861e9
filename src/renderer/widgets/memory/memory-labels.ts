import type { MemoryItem, MemoryReceipt, MemoryRepo, MemorySource } from '../../../common/memory';

/** What a person wrote has none. */
export const SOURCE_LABEL: Partial<Record<MemorySource, string>> = {
  agent_proposed: 'Saved by agent',
  auto_run: 'Learned from run',
  chat_ingest: 'From chat',
  handoff: 'Handoff',
  issue_outcome: 'Issue outcome',
  swarm_summary: 'Swarm',
  connector: 'Connector',
  migration: 'Migrated',
  dream: 'Inferred',
  feature: 'Feature',
  digest: 'Digest',
};

export const creatorLabel = (memory: MemoryItem): string =>
  memory.createdByName || (memory.createdByAgentId ? 'Agent' : memory.createdByUserId ? 'Teammate' : 'Nuvra');

/** "owner/name" for a repository at GitHub; any other address stays whole. */
export const repoName = (repoUrl: string): string => repoUrl.replace(/^https?:\/\/(www\.)?github\.com\//i, '');

export const repoLabel = ({ repoUrl, repoKey }: MemoryRepo): string => repoName(repoUrl ?? '') || repoKey;

export const runKindLabel = ({ runKind }: MemoryReceipt): string => runKind.charAt(0).toUpperCase() + runKind.slice(1);

const PLACES = new Map([
  ['room', '/room'],
  ['issue', '/issues'],
  ['swarm', '/swarms'],
]);

/** Where "room:" or the like with an id leads to. */
export function placeLink(reference: string): { href: string; label: string } | null {
  const [kind = '', id] = reference.split(':');
  return id && PLACES.has(kind)
    ? { href: `${PLACES.get(kind)}/${encodeURIComponent(id)}`, label: `Open ${kind}` }
    : null;
}

export const isWebAddress = (reference: string): boolean => /^https?:\/\//i.test(reference);

export const AUTO_MEMORY_OPTIONS = [
  { value: 'auto', label: 'On' },
  { value: 'off', label: 'Off' },
] as const;

/** A learned text begins with its day and people. */
const LEARNED_ON = /^\d{1,2} \p{L}+ \d{4}(?:, [^:\n]{1,100})?: /u;

/** What stands below a memory's title: a learned text often begins with the very sentence, which isn't said twice. */
export function textBelow(title: string, text: string): string {
  const [day] = LEARNED_ON.exec(text) ?? [];
  if (!day || !/[.!?]$/.test(title) || !text.startsWith(title, day.length)) return text;
  const rest = text.slice(day.length + title.length).trimStart();
  return rest && day + rest;
}
