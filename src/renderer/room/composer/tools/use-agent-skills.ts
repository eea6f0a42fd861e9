import type { AttachedSkill } from '../../../../common/skills';
import { fetchAgentSkills } from '../../../api/skills';
import { type Resource, useResource } from '../../../lib/resource';

export interface SkillOwner {
  roomId: string;
  agentId: string;
  orgId: string | null | undefined;
}

/** The skills of the agent that the composer writes to, for its chips and its menu alike. */
export const useAgentSkills = (owner: SkillOwner | null): Resource<AttachedSkill[]> =>
  useResource(owner && `${owner.roomId}/${owner.agentId}/${owner.orgId ?? ''}`, () =>
    fetchAgentSkills(owner!.roomId, owner!.agentId, owner!.orgId),
  );
