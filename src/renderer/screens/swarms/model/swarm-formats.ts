/** How a swarm's values read on its screens. */
import { notificationPreview } from '../../../../common/notification-preview';
import type { Swarm, SwarmAgent } from '../../../../common/swarms';
import { formatter } from '../../../lib/format-date';

export const swarmHref = (id: string): string => `/swarms/${encodeURIComponent(id)}`;

export function formatSwarmModelLabel(modelId: string | undefined): string {
  const id = modelId?.trim();
  if (!id || id === 'auto') return 'Auto';
  const leaf = id.split('/').at(-1) || id;
  return leaf.length > 28 ? `${leaf.slice(0, 26).trimEnd()}…` : leaf;
}

export const formatUsd = (value: number): string => `$${value >= 100 ? Math.round(value) : value.toFixed(2)}`;

export const ratioOf = (part: number, whole: number): number => (whole > 0 ? Math.min(1, part / whole) : 0);

function span(seconds: number): string {
  if (seconds < 3600) return `${Math.max(1, Math.round(seconds / 60))}m`;
  return seconds < 86_400 ? `${Math.round(seconds / 3600)}h` : `${Math.round(seconds / 86_400)}d`;
}

export function relativeTime(time: number | undefined, now = Date.now()): string {
  if (!time) return '—';
  const seconds = Math.round((now - time) / 1000);
  if (seconds < 0) return `in ${span(-seconds)}`;
  return seconds < 45 ? 'just now' : `${span(seconds)} ago`;
}

/** Such as "in 5h". It doesn't count down while time stands still for the swarm. */
export const deadlineText = ({ deadlineAt, timeLeftMs }: Swarm, now = Date.now()): string =>
  relativeTime(timeLeftMs === undefined ? deadlineAt : now + timeLeftMs, now);

export const formatMoment = formatter({ dateStyle: 'medium', timeStyle: 'medium' });

/** "@label", or nothing for an agent that isn't known. */
export function labelFor(agents: SwarmAgent[], id: string | undefined): string {
  const agent = agents.find((agent) => agent.id === id);
  return agent ? `@${agent.label}` : '';
}

/** What an agent is there for at the moment. */
export const agentActivity = ({ brief, role }: SwarmAgent, taskTitle?: string | null): string =>
  taskTitle ||
  notificationPreview(brief ?? '') ||
  (role === 'orchestrator' ? 'Plans, delegates, and keeps the ledger.' : 'Waiting for work');
