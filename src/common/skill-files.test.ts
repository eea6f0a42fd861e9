import { expect, test } from 'vitest';
import { normalizeSkillPath, sortSkillFiles } from './skill-files';

test('a path is stored in one form, whatever system it comes from', () => {
  const paths = [' ./docs\\guide.md ', '/SKILL.md', 'a//b.md', 'LICENSE', 'Notes.MD'];
  expect(paths.map(normalizeSkillPath)).toEqual(['docs/guide.md', 'SKILL.md', 'a/b.md', 'LICENSE', 'Notes.MD']);
});

test.each([
  ['  ', 'Skill file path is required'],
  [`../${'x'.repeat(160)}`, 'Skill file path is too long (max 160 characters)'],
  ['../x.md', 'Invalid skill file path: ../x.md'],
  ['dir/', 'Invalid skill file path: dir/'],
  ['//x.md', 'Invalid skill file path: //x.md'],
  ['.github/x.md', "Skill file path can't contain hidden segments: .github/x.md"],
  ['a/./b.md', "Skill file path can't contain hidden segments: a/./b.md"],
  ['license', 'Skill files must be text, Markdown, or a supported script'],
  ['run.exe', 'Skill files must be text, Markdown, or a supported script'],
])('"%s" is refused', (path, sentence) => {
  expect(() => normalizeSkillPath(path)).toThrow(sentence);
});

test('the entry file comes first, one of a subfolder does not', () => {
  const files = ['b.md', 'sub/SKILL.md', 'SKILL.md', 'a.md'].map((path) => ({ path }));
  expect(sortSkillFiles(files).map(({ path }) => path)).toEqual(['SKILL.md', 'a.md', 'b.md', 'sub/SKILL.md']);
});
