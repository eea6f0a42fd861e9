import type { AttachedSkill, Skill } from '../../common/skills';
import { type ApiRequest, apiJson, query, segment } from './request';

export interface SkillFilter {
  org?: string | null;
  q?: string;
  mine?: boolean;
  categoryId?: string;
  publisherId?: string;
}

export const fetchSkills = async ({ org, q, mine, categoryId, publisherId }: SkillFilter = {}) =>
  (
    await apiJson<{ skills: Skill[] }>(
      `/skills${query({ org, q: q?.trim(), mine: mine ? 1 : undefined, categoryId, publisherId })}`,
      { fallback: 'Failed to load skills' },
    )
  ).skills;

export interface AgentSkill {
  roomId: string;
  agentId: string;
  skillId: string;
  org?: string | null;
}

async function ofAgent(
  { roomId, agentId, org }: Omit<AgentSkill, 'skillId'>,
  path: string,
  request: ApiRequest,
): Promise<AttachedSkill[]> {
  const agent = `/rooms/${segment(roomId)}/agents/${segment(agentId)}`;
  return (await apiJson<{ skills: AttachedSkill[] }>(`${agent}/skills${path}${query({ org })}`, request)).skills;
}

export const fetchAgentSkills = (roomId: string, agentId: string, org?: string | null) =>
  ofAgent({ roomId, agentId, org }, '', { fallback: 'Failed to load attached skills' });

export const attachSkillToAgent = (target: AgentSkill) =>
  ofAgent(target, '', {
    method: 'POST',
    body: { skillId: target.skillId, org: target.org || undefined },
    fallback: 'Failed to attach skill',
  });

export const pinSkillToLatest = (target: AgentSkill) =>
  ofAgent(target, `/${segment(target.skillId)}/pin`, {
    method: 'POST',
    body: { org: target.org || undefined },
    fallback: 'Failed to update the skill pin',
  });

export const detachSkillFromAgent = (target: AgentSkill) =>
  ofAgent(target, `/${segment(target.skillId)}`, {
    method: 'DELETE',
    body: { org: target.org || undefined },
    fallback: 'Failed to detach skill',
  });
