import type { SkillInput } from '../../../../common/api/skills';
import { SKILL_ENTRY_FILE, sortSkillFiles } from '../../../../common/skill-files';
import type { Skill, SkillFile, SkillVisibility } from '../../../../common/skills';

/** The editor's working copy, which only a save sends. */
export interface SkillDraft {
  name: string;
  description: string;
  visibility: SkillVisibility;
  /** Empty for none. */
  categoryId: string;
  /** Parted by commas. */
  tags: string;
  files: SkillFile[];
}

export const NEW_DRAFT: SkillDraft = {
  name: '',
  description: '',
  visibility: 'private',
  categoryId: '',
  tags: '',
  files: [
    {
      path: SKILL_ENTRY_FILE,
      content:
        '# New skill\n\nWhen should the agent use this skill, and what exactly should it do?\n\n## Process\n\n1. \n',
    },
  ],
};

export const draftFromSkill = ({ name, description, visibility, categoryId, tags, files = [] }: Skill): SkillDraft => ({
  name,
  description,
  visibility,
  categoryId: categoryId ?? '',
  tags: tags.join(', '),
  files: sortSkillFiles(files),
});

export const tagsOf = ({ tags }: SkillDraft): string[] =>
  tags
    .split(',')
    .map((tag) => tag.trim())
    .filter(Boolean);

export const inputOf = (draft: SkillDraft): SkillInput => ({
  ...draft,
  name: draft.name.trim(),
  description: draft.description.trim(),
  categoryId: draft.categoryId || undefined,
  tags: tagsOf(draft),
});
