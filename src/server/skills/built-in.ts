/*
 * Holds a fixed table of skills, whose texts are Markdown files imported as raw strings, and
 * writes it into the database. updateBuiltIn looks up each skill by its id and either saves over
 * the stored row or adds one under that id, so it can run again on a database that has them
 * already.
 */
import type { SkillInput } from '../../common/api/skills';
import type { Database } from '../core/database';
import findTheCause from './built-in/find-the-cause.md?raw';
import pullRequest from './built-in/pull-request.md?raw';
import reviewChanges from './built-in/review-changes.md?raw';
import writeTests from './built-in/write-tests.md?raw';
import { addSkill, type SkillRow, saveSkill } from './skill';

/** Skills that every server has, by the ids under which agents hold them. */
const BUILT_IN: Record<string, Omit<SkillInput, 'visibility' | 'files'> & { content: string }> = {
  skill_review_changes: {
    name: 'Review changes',
    description: 'Reads a diff for real faults and reports them with proof, the gravest first.',
    categoryId: 'review',
    tags: ['review', 'quality'],
    content: reviewChanges,
  },
  skill_find_the_cause: {
    name: 'Find the cause',
    description: 'Reproduces a fault, narrows it down and mends it where it arises.',
    categoryId: 'development',
    tags: ['debugging'],
    content: findTheCause,
  },
  skill_write_tests: {
    name: 'Write tests',
    description: 'Tests that fail for mistakes that somebody might really make.',
    categoryId: 'testing',
    tags: ['tests', 'quality'],
    content: writeTests,
  },
  skill_pull_request: {
    name: 'Describe a pull request',
    description: 'A description that lets a busy reviewer follow the change.',
    categoryId: 'writing',
    tags: ['git', 'review'],
    content: pullRequest,
  },
};

/** Brings the stored ones up to date with this version of the server. */
export function updateBuiltIn(db: Database): void {
  for (const [id, { content, ...about }] of Object.entries(BUILT_IN)) {
    // The table's type leaves out visibility and files, so both are set here. The content is split
    // off from the other fields because it becomes the one file of the skill.
    const input: SkillInput = { ...about, visibility: 'public', files: [{ path: 'SKILL.md', content }] };
    const stored = db.prepare<[string], SkillRow>('SELECT * FROM skills WHERE id = ?').get(id);
    // The id alone ties an entry to its row. An entry under a changed id would be added as a new
    // skill, and the old row would stay, since nothing here deletes.
    if (stored) saveSkill(db, stored, input);
    else addSkill(db, { id }, input);
  }
}
