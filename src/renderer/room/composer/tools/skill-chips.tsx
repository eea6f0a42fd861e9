/*
 * Renders one chip for each skill attached to the agent, with its pinned version and whether a
 * newer one exists. Until the list has data there are no chips. Detaching goes through the API,
 * and the list it returns replaces the shared resource, which redraws the chips.
 */
import { BookOpen } from 'lucide-react';
import type { AttachedSkill } from '../../../../common/skills';
import { detachSkillFromAgent } from '../../../api/skills';
import type { Resource } from '../../../lib/resource';
import { visibilityLabel } from '../../../widgets/skills/skill-badges';
import { AttachChip } from './attach-chip';
import type { SkillOwner } from './use-agent-skills';

interface Props extends SkillOwner {
  attached: Resource<AttachedSkill[]>;
}

/** The skills that the agent has attached. */
export function SkillChips({ roomId, agentId, orgId, attached }: Props) {
  // A rejection passes through to `AttachChip` before the list is touched, so the skill stays and
  // the reason is shown.
  const detach = async (skillId: string) => {
    const next = await detachSkillFromAgent({ roomId, agentId, skillId, org: orgId });
    attached.update(() => next);
  };
  return (attached.data ?? []).map(({ skill, pinnedRevision, latestRevision }) => {
    // Pinned at 3 with 5 as the latest, the caption reads `Skill · v3 · update available`; with
    // both at 3 it is `Skill · v3`.
    const hasUpdate = latestRevision > pinnedRevision;
    // Revision 0 gets no version in the caption, which is then just `Skill` if there is no update.
    const version = pinnedRevision === 0 ? '' : ` · v${pinnedRevision}`;
    return (
      <AttachChip
        key={skill.id}
        icon={<BookOpen size={16} />}
        name={skill.name}
        caption={`Skill${version}${hasUpdate ? ' · update available' : ''}`}
        tooltip={
          hasUpdate
            ? `${skill.name} is pinned at v${pinnedRevision}. v${latestRevision} is in the repository.`
            : `${visibilityLabel(skill) || 'Built-in'} skill, pinned at v${pinnedRevision}`
        }
        removeLabel={`Detach ${skill.name}`}
        removeTitle="Detach skill"
        onRemove={() => detach(skill.id)}
      />
    );
  });
}
