import { plainLetters } from '../../../common/names';

/** How well a label fits a search, both in plain letters; 0 for not at all. */
function matchScore(label: string, query: string): number {
  if (label.startsWith(query)) return 4;
  if (label.split(/\s+/).some((word) => word.startsWith(query))) return 3;
  if (label.includes(query)) return 2;
  let found = 0;
  for (let i = 0; i < label.length && found < query.length; i += 1) if (label[i] === query[found]) found += 1;
  return found === query.length ? 1 : 0;
}

/** The entries that fit what was typed, best first; equal ones keep their order. */
export function rankItems<T extends { label: string }>(items: readonly T[], text: string): readonly T[] {
  const query = plainLetters(text.trim());
  if (!query) return items;
  const byScore: T[][] = [[], [], [], [], []];
  for (const item of items) byScore[matchScore(plainLetters(item.label), query)]!.push(item);
  return byScore.slice(1).reverse().flat();
}
