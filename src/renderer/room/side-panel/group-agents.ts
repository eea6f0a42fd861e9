import type { RoomAgent } from '../../../common/rooms';

export interface AgentGroups {
  mine: RoomAgent[];
  /** In the order in which their first agents came. */
  teammates: { userId: string; agents: RoomAgent[] }[];
  archived: RoomAgent[];
}

/** An agent belongs to whoever added it; to the person where that isn't known. */
export function groupAgents(agents: readonly RoomAgent[], myUserId?: string): AgentGroups {
  const groups: AgentGroups = { mine: [], teammates: [], archived: [] };
  for (const agent of agents) {
    const { status, createdBy } = agent;
    const teammate = groups.teammates.find(({ userId }) => userId === createdBy);
    if (status === 'stopped') groups.archived.push(agent);
    else if (!createdBy || !myUserId || createdBy === myUserId) groups.mine.push(agent);
    else if (teammate) teammate.agents.push(agent);
    else groups.teammates.push({ userId: createdBy, agents: [agent] });
  }
  return groups;
}
