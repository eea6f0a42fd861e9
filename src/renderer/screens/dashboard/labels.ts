import type { RoomListItem } from '../../../common/rooms';

export const firstName = (name: string): string => name.trim().split(/\s+/)[0] || name;

export function runtimeLabel({ agentRuntimes }: RoomListItem): string {
  if (agentRuntimes.length === 0) return 'No agents';
  if (agentRuntimes.length > 1) return 'Mixed';
  return agentRuntimes[0] === 'cloud' ? 'Cloud' : 'Local';
}

const KEY_LABELS: Record<string, string> = { cli: 'Local login', byok: 'BYOK', server: 'Server key' };

export const keyLabel = ({ agentAuthModes }: RoomListItem): string =>
  agentAuthModes.length > 1 ? 'Mixed keys' : (KEY_LABELS[agentAuthModes[0] ?? ''] ?? '—');

/** Where the room works: its repository, else its folder. */
export const targetLabel = ({ repoUrl, repoPath }: RoomListItem): string =>
  repoUrl?.replace(/^https?:\/\/github\.com\//, '') || repoPath?.replace(/^.*\/Projects\//, '~/Projects/') || '—';

/** In whole units, and in days from the first day on. */
export function getTimeAgo(ts: number, now = Date.now()): string {
  const minutes = Math.floor((now - ts) / 60_000);
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`;
}
