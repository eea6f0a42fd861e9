import { isActiveSwarmStatus, isTerminalSwarmStatus, type Swarm, swarmPause } from '../../../../common/swarms';
import { counted } from '../../../lib/counted';

const needsPerson = ({ status, stopReason }: Swarm) =>
  status === 'awaiting_approval' || (status === 'paused' && swarmPause(stopReason)?.needsPerson === true);

export const isLive = ({ status }: Swarm): boolean => isActiveSwarmStatus(status);

const GROUPS: { label: string; holds: (swarm: Swarm) => boolean }[] = [
  { label: 'Needs you', holds: needsPerson },
  { label: 'Running', holds: isLive },
  { label: 'Paused & drafts', holds: (swarm) => ['draft', 'paused'].includes(swarm.status) && !needsPerson(swarm) },
  { label: 'Finished', holds: ({ status }) => isTerminalSwarmStatus(status) },
];

export type ListRow = { label: string; count: number } | { swarm: Swarm; isFirst: boolean; isLast: boolean };

/** The heading of each group that has swarms, followed by these. */
export function listRows(swarms: Swarm[]): ListRow[] {
  return GROUPS.flatMap(({ label, holds }): ListRow[] => {
    const members = swarms.filter(holds);
    if (members.length === 0) return [];
    return [
      { label, count: members.length },
      ...members.map((swarm, index) => ({ swarm, isFirst: index === 0, isLast: index === members.length - 1 })),
    ];
  });
}

export function swarmsSummary(swarms: Swarm[]): string {
  if (swarms.length === 0) {
    return 'Teams of agents that research a hard problem for hours — and build it once you approve';
  }
  const all = counted(swarms.length, 'swarm');
  const live = swarms.filter(isLive).length;
  const agents = swarms.reduce((sum, { runningAgents = 0 }) => sum + runningAgents, 0);
  return live > 0 ? `${all} · ${live} running · ${counted(agents, 'agent')} active` : all;
}
