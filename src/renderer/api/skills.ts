import type { skillEndpoints } from '../../common/api/skills';
import { client } from './client';

const call = client<typeof skillEndpoints>();

export interface SkillFilter {
  org?: string | null;
  q?: string;
  mine?: boolean;
  categoryId?: string;
  publisherId?: string;
}

export const fetchSkills = async ({ org, q, mine, categoryId, publisherId }: SkillFilter = {}) =>
  (
    await call('GET /skills', {
      query: { org, q: q?.trim(), mine: mine ? '1' : undefined, categoryId, publisherId },
      fallback: 'Failed to load skills',
    })
  ).skills;

export interface AgentSkill {
  roomId: string;
  agentId: string;
  skillId: string;
  org?: string | null;
}

export const fetchAgentSkills = async (id: string, agentId: string, org?: string | null) =>
  (
    await call('GET /rooms/:id/agents/:agentId/skills', {
      params: { id, agentId },
      query: { org },
      fallback: 'Failed to load attached skills',
    })
  ).skills;

const about = ({ roomId, agentId, skillId, org }: AgentSkill) => ({
  params: { id: roomId, agentId, skillId },
  query: { org },
  body: { org: org || undefined },
});

export const attachSkillToAgent = async (target: AgentSkill) =>
  (
    await call('POST /rooms/:id/agents/:agentId/skills', {
      ...about(target),
      body: { skillId: target.skillId, org: target.org || undefined },
      fallback: 'Failed to attach skill',
    })
  ).skills;

export const pinSkillToLatest = async (target: AgentSkill) =>
  (
    await call('POST /rooms/:id/agents/:agentId/skills/:skillId/pin', {
      ...about(target),
      fallback: 'Failed to update the skill pin',
    })
  ).skills;

export const detachSkillFromAgent = async (target: AgentSkill) =>
  (
    await call('DELETE /rooms/:id/agents/:agentId/skills/:skillId', {
      ...about(target),
      fallback: 'Failed to detach skill',
    })
  ).skills;
