import { useMemo, useState } from 'react';
import { fingerprintsOf } from '../../../../common/fingerprint';
import type { Skill } from '../../../../common/skills';
import { createSkill, deleteSkill, fetchSkill, updateSkill } from '../../../api/skills';
import { useResource } from '../../../lib/resource';
import { useAction } from '../../../lib/use-action';
import { useDraft } from '../../../state/drafts';
import { draftFromSkill, inputOf, NEW_DRAFT } from './draft';

const EDITED_FIELDS = ['name', 'description', 'visibility', 'categoryId', 'tags', 'files'] as const;

const skillPlace = (skillId: string | undefined, org: string) => `skill:${skillId ?? `new:${org}`}`;

export type SkillEditing = ReturnType<typeof useSkillDraft>;

/** One skill, or a new one, with the changes that aren't saved yet. `skillId` stays the same for the caller's life. */
export function useSkillDraft(skillId: string | undefined, chosenOrg: string) {
  const [{ org, chosen }, setOrgs] = useState({ org: chosenOrg, chosen: chosenOrg });

  const stored = useResource(skillId ? org : null, () => fetchSkill(skillId!, org));
  const skill = stored.data;
  const action = useAction(org, 'Failed to save skill');
  const saved = useMemo(() => (skill ? draftFromSkill(skill) : NEW_DRAFT), [skill]);
  const unsaved = useDraft(skillPlace(skillId, org), saved);
  const draft = unsaved.value;
  // The sidebar's switch reaches hidden tabs too, so a changed draft stays with the workspace that it was opened in.
  if (chosen !== chosenOrg) setOrgs({ org: unsaved.isUnsent ? org : chosenOrg, chosen: chosenOrg });

  const save = (onSaved?: (skill: Skill, org: string) => void) =>
    action.run(
      async () => {
        if (!skillId) {
          const made = await createSkill(org, inputOf(draft));
          // Also when its writer has left. What was typed meanwhile belongs to the skill that this has become.
          if (!unsaved.saved(draft)) unsaved.moveTo(skillPlace(made.id, org), draftFromSkill(made));
          return made;
        }
        const editedFrom = { ...fingerprintsOf(skill!, EDITED_FIELDS), ...unsaved.replaced };
        return updateSkill(skillId, org, { ...inputOf(draft), editedFrom }).catch((failure) => {
          // Somebody else may have saved: their text is shown beside this one.
          void stored.reload();
          throw failure;
        });
      },
      (answer) => {
        if (skillId) {
          unsaved.saved(draft, draftFromSkill(answer));
          stored.update(() => answer);
        }
        onSaved?.(answer, org);
      },
    );

  return {
    /** The workspace that a save goes to. */
    org,
    skill,
    stored,
    draft,
    unsaved,
    canEdit: !skillId || Boolean(skill?.canManage),
    isSaving: action.pending,
    error: action.error,
    setError: action.setError,
    change: unsaved.change,
    save,
    remove: (onDeleted?: () => void) => action.run(() => deleteSkill(skillId!, org), onDeleted),
  };
}
