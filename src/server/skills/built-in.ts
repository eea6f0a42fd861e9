import type { SkillInput } from '../../common/api/skills';
import type { Database } from '../core/database';
import findTheCause from './built-in/find-the-cause.md?raw';
import pullRequest from './built-in/pull-request.md?raw';
import reviewChanges from './built-in/review-changes.md?raw';
import writeTests from './built-in/write-tests.md?raw';
import { addSkill, type SkillRow, saveSkill } from './skill';

const skill = (
  name: string,
  description: string,
  categoryId: SkillInput['categoryId'],
  tags: string[],
  content: string,
): SkillInput => ({
  name,
  description,
  categoryId,
  tags,
  visibility: 'public',
  files: [{ path: 'SKILL.md', content }],
});

/** Skills that every server has, by the ids under which agents hold them. */
const BUILT_IN: Record<string, SkillInput> = {
  skill_review_changes: skill(
    'Review changes',
    'Reads a diff for real faults and reports them with proof, the gravest first.',
    'review',
    ['review', 'quality'],
    reviewChanges,
  ),
  skill_find_the_cause: skill(
    'Find the cause',
    'Reproduces a fault, narrows it down and mends it where it arises.',
    'development',
    ['debugging'],
    findTheCause,
  ),
  skill_write_tests: skill(
    'Write tests',
    'Tests that fail for mistakes that somebody might really make.',
    'testing',
    ['tests', 'quality'],
    writeTests,
  ),
  skill_pull_request: skill(
    'Describe a pull request',
    'A description that lets a busy reviewer follow the change.',
    'writing',
    ['git', 'review'],
    pullRequest,
  ),
};

/** Brings the stored ones up to date with this version of the server. */
export function updateBuiltIn(db: Database): void {
  for (const [id, input] of Object.entries(BUILT_IN)) {
    const stored = db.prepare<[string], SkillRow>('SELECT * FROM skills WHERE id = ?').get(id);
    if (stored) saveSkill(db, stored, input);
    else addSkill(db, { id }, input);
  }
}
