import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { Skill } from '../../../../common/skills';
import { createSkill, deleteSkill, fetchSkill, updateSkill } from '../../../api/skills';
import { useResource } from '../../../lib/resource';
import { useAction } from '../../../lib/use-action';
import { draftFromSkill, inputOf, NEW_DRAFT, type SkillDraft } from './draft';

/** What was typed while a skill was being created, by its id, on the way to that skill's own page. */
const typedMeanwhile = new Map<string, SkillDraft>();

export type SkillEditing = ReturnType<typeof useSkillDraft>;

/** One skill, or a new one, with the changes that aren't saved yet. `skillId` stays the same for the caller's life. */
export function useSkillDraft(skillId: string | undefined, chosenOrg: string) {
  // Null while nothing differs from what is stored.
  const [edited, setEdited] = useState(() => typedMeanwhile.get(skillId ?? '') ?? null);
  useEffect(() => void typedMeanwhile.delete(skillId ?? ''), [skillId]);
  const latest = useRef(edited);
  useLayoutEffect(() => {
    latest.current = edited;
  });

  // The sidebar's switch reaches hidden tabs too, so a changed draft stays with the workspace that it was opened in.
  const [{ org, chosen }, setOrgs] = useState({ org: chosenOrg, chosen: chosenOrg });
  if (chosen !== chosenOrg) setOrgs({ org: edited ? org : chosenOrg, chosen: chosenOrg });

  const stored = useResource(skillId ? org : null, () => fetchSkill(skillId!, org));
  const skill = stored.data;
  const action = useAction(org, 'Failed to save skill');
  const saved = useMemo(() => (skill ? draftFromSkill(skill) : NEW_DRAFT), [skill]);
  const draft = edited ?? saved;

  const save = (onSaved?: (skill: Skill, org: string) => void) =>
    action.run(
      () => (skillId ? updateSkill(skillId, org, inputOf(draft)) : createSkill(org, inputOf(draft))),
      (answer) => {
        if (skillId) {
          stored.update(() => answer);
          setEdited((held) => (held === edited ? null : held));
        } else if (latest.current && latest.current !== edited) {
          typedMeanwhile.set(answer.id, latest.current);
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
    canEdit: !skillId || Boolean(skill?.canManage),
    isSaving: action.pending,
    error: action.error,
    setError: action.setError,
    change: (change: Partial<SkillDraft>) => setEdited((held) => ({ ...(held ?? saved), ...change })),
    save,
    remove: (onDeleted?: () => void) => action.run(() => deleteSkill(skillId!, org), onDeleted),
  };
}
