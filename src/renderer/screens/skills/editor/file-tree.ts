import { compareNames } from '../../../../common/names';
import { SKILL_ENTRY_FILE } from '../../../../common/skill-files';
import { baseName, parentDirs } from '../../../lib/paths';

export type SkillFileNode =
  | { type: 'dir'; name: string; path: string; children: SkillFileNode[] }
  | { type: 'file'; name: string; path: string; index: number };

const rankOf = ({ type, name }: SkillFileNode) => (type === 'dir' ? 1 : name === SKILL_ENTRY_FILE ? 0 : 2);

/** On every level the entry file comes first, then the folders, then the other files. */
export function buildSkillFileTree(files: readonly { path: string }[]): SkillFileNode[] {
  const top: SkillFileNode[] = [];
  const levels = new Map<string, SkillFileNode[]>();
  for (const [index, { path }] of files.entries()) {
    let level = top;
    for (const folder of parentDirs(path)) {
      if (!levels.has(folder)) {
        const children: SkillFileNode[] = [];
        levels.set(folder, children);
        level.push({ type: 'dir', name: baseName(folder), path: folder, children });
      }
      level = levels.get(folder)!;
    }
    level.push({ type: 'file', name: baseName(path), path, index });
  }
  for (const level of [top, ...levels.values()])
    level.sort((a, b) => rankOf(a) - rankOf(b) || compareNames(a.name, b.name));
  return top;
}

/** Every folder that lies inside another. */
export const defaultCollapsedSkillDirs = (files: readonly { path: string }[]): ReadonlySet<string> =>
  new Set(files.flatMap(({ path }) => parentDirs(path).slice(1)));
