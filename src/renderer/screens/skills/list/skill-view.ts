/*
 * Holds the rules for which skills a tab lets through, how they are ordered and how many belong to
 * each filter choice. The tab and sort types are derived from the option lists, so a new sort
 * option does not compile until `ORDERS` has a comparison for it.
 */
import { compareNames } from '../../../../common/names';
import type { Skill } from '../../../../common/skills';

export const SKILL_TABS = [
  { id: 'all', label: 'All' },
  { id: 'mine', label: 'Mine' },
  { id: 'builtin', label: 'Built-in' },
  { id: 'public', label: 'Public' },
] as const;

export type SkillTab = (typeof SKILL_TABS)[number]['id'];
export const SKILL_SORTS = [
  ['recommended', 'Recommended'],
  ['updated', 'Recently updated'],
  ['name', 'Name'],
] as const;
export type SkillSort = (typeof SKILL_SORTS)[number][0];

/** Which skills the list shows, and in which order. An empty filter lets all through. */
export interface SkillView {
  tab: SkillTab;
  q: string;
  categoryId: string;
  publisherId: string;
  sort: SkillSort;
}

export const FIRST_VIEW: SkillView = { tab: 'all', q: '', categoryId: '', publisherId: '', sort: 'recommended' };

/**
 * Public means published by others: one's own and built-in skills are left out of that tab. The
 * tab `all` passes at the first half of the last condition.
 */
export function skillMatchesTab({ isMine, isBuiltin, visibility }: Skill, tab: SkillTab): boolean {
  if (tab === 'mine') return isMine;
  if (tab === 'builtin') return isBuiltin;
  return tab !== 'public' || (visibility === 'public' && !isMine && !isBuiltin);
}

const groupOf = ({ isBuiltin, origin }: Skill) => (isBuiltin ? 0 : origin === 'imported' ? 1 : 2);

/**
 * A difference of 0 falls through to the next criterion. Under `recommended` the group comes
 * first, so a written skill with 9 installs still follows an imported one with none.
 */
const ORDERS: Record<SkillSort, (a: Skill, b: Skill) => number> = {
  recommended: (a, b) => groupOf(a) - groupOf(b) || b.installCount - a.installCount || b.updatedAt - a.updatedAt,
  updated: (a, b) => b.updatedAt - a.updatedAt,
  name: (a, b) => compareNames(a.name, b.name),
};

/**
 * `toSorted` returns a new array, so the caller's list keeps its order.
 */
export const sortSkills = (skills: readonly Skill[], sort: SkillSort): Skill[] => skills.toSorted(ORDERS[sort]);

/** Each choice of a filter with the number of skills that have it. */
export function withCounts<Choice extends { id: string }>(
  choices: readonly Choice[],
  skills: readonly Skill[],
  idOf: (skill: Skill) => string | undefined,
): (Choice & { count: number })[] {
  // Skills without an id gather under undefined, which no choice asks for.
  const counts = new Map<string | undefined, number>();
  for (const id of skills.map(idOf)) counts.set(id, (counts.get(id) ?? 0) + 1);
  return choices.map((choice) => ({ ...choice, count: counts.get(choice.id) ?? 0 }));
}
