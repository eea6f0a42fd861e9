/*
 * Pins down the rules behind the skill pages that need no rendering: file sizes, the order of the
 * file tree, sorting, tabs and search.
 */
import { expect, test } from 'vitest';
import { type Skill, skillMatches } from '../../../common/skills';
import { buildSkillFileTree, defaultCollapsedSkillDirs, type SkillFileNode } from './editor/file-tree';
import { fileSize } from './labels';
import { SKILL_TABS, skillMatchesTab, sortSkills } from './list/skill-view';

// Below 1024 the size stays in bytes. 1536 bytes are 1.5 KB and round up to 2, and one byte under
// a megabyte rounds to 1024 KB because the unit is chosen before rounding.
test('sizes are in whole kilobytes', () => {
  const sizes = [0, 1023, 1536, 1024 * 1024 - 1, 1024 * 1024];
  expect(sizes.map(fileSize)).toEqual(['0 B', '1023 B', '2 KB', '1024 KB', '1.0 MB']);
});

test('the tree lists entry files, then folders, then files, and only top folders start open', () => {
  const files = ['SKILL.md', 'a.md', 'z/a.md', 'z/b/c/d.md', 'z/SKILL.md'].map((path) => ({ path }));
  // Files are given by their index in the input and folders by their path, so the result shows the
  // order and the mapping at once: `z/SKILL.md` is 4 and comes first within `z`.
  const outline = (nodes: SkillFileNode[]): unknown[] =>
    nodes.map((node) => (node.type === 'dir' ? { [node.path]: outline(node.children) } : node.index));
  expect(outline(buildSkillFileTree(files))).toEqual([0, { z: [4, { 'z/b': [{ 'z/b/c': [3] }] }, 2] }, 1]);
  expect([...defaultCollapsedSkillDirs(files)]).toEqual(['z/b', 'z/b/c']);
});

test('orders and tabs', () => {
  // Skills are public unless they say otherwise, and fields left out count as false.
  const skills = [
    { name: 'written', installCount: 9, updatedAt: 5, isMine: true },
    { name: 'Old', origin: 'imported', installCount: 0, updatedAt: 2, visibility: 'workspace' },
    { name: 'new', origin: 'imported', installCount: 0, updatedAt: 4 },
    { name: 'Used', origin: 'imported', installCount: 3, updatedAt: 3 },
    { name: 'builtin', isBuiltin: true, installCount: 0, updatedAt: 1 },
  ].map((skill) => ({ visibility: 'public', ...skill }) as unknown as Skill);
  const names = (list: Skill[]) => list.map(({ name }) => name).join(' ');
  // Built-in comes first, then the imported ones by installs: Used has 3, while new and Old tie at
  // 0 and are ordered by their last update, 4 before 2. The written skill is last despite its 9
  // installs.
  expect(names(sortSkills(skills, 'recommended'))).toBe('builtin Used new Old written');
  expect(names(sortSkills(skills, 'updated'))).toBe('written new Used Old builtin');
  expect(names(sortSkills(skills, 'name'))).toBe('builtin new Old Used written');
  const tabs = SKILL_TABS.map(({ id }) => names(skills.filter((skill) => skillMatchesTab(skill, id))));
  // The written skill is public too, but as one's own it is missing from the Public tab; Old is
  // missing there because it is shared with the workspace only.
  expect(tabs).toEqual([names(skills), 'written', 'builtin', 'new Used']);
});

test('a skill is found by its tags too, with or without their marks', () => {
  const skill = { name: 'Pay', description: '', tags: ['größe'], category: '' } as unknown as Skill;
  // Case is ignored, ö matches o and ß matches ss, so `grosse` finds the tag `größe`.
  expect(['Größe', 'grosse', 'pay', 'other'].map((q) => skillMatches(skill, { q }))).toEqual([true, true, true, false]);
});
