import { SKILL_ENTRY_FILE } from '../../../../common/skill-files';

export type SkillFileNode =
  | { type: 'dir'; name: string; path: string; children: SkillFileNode[] }
  | { type: 'file'; name: string; path: string; index: number };

/** The paths of the folders that a file lies in, from the top. */
export const foldersOf = (path: string): string[] => [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index));

const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);
const rankOf = ({ type, name }: SkillFileNode) => (type === 'dir' ? 1 : name === SKILL_ENTRY_FILE ? 0 : 2);

/** On every level the entry file comes first, then the folders, then the other files. */
export function buildSkillFileTree(files: readonly { path: string }[]): SkillFileNode[] {
  const top: SkillFileNode[] = [];
  const levels = new Map<string, SkillFileNode[]>();
  for (const [index, { path }] of files.entries()) {
    let level = top;
    for (const folder of foldersOf(path)) {
      if (!levels.has(folder)) {
        const children: SkillFileNode[] = [];
        levels.set(folder, children);
        level.push({ type: 'dir', name: nameOf(folder), path: folder, children });
      }
      level = levels.get(folder)!;
    }
    level.push({ type: 'file', name: nameOf(path), path, index });
  }
  for (const level of [top, ...levels.values()])
    level.sort((a, b) => rankOf(a) - rankOf(b) || a.name.localeCompare(b.name));
  return top;
}

/** Every folder that lies inside another. */
export const defaultCollapsedSkillDirs = (files: readonly { path: string }[]): ReadonlySet<string> =>
  new Set(files.flatMap(({ path }) => foldersOf(path).slice(1)));
