/** Which agents stand side by side. Each function answers a list of its own or the one that it was given. */

export const MAX_VISIBLE_SPLIT_PANES = 4;

/** The ids that are still in the pool; the first of the pool when none is. */
export function syncVisibleIds(ids: readonly string[], pool: readonly string[]): string[] {
  const kept = ids.filter((id) => pool.includes(id));
  return (kept.length > 0 ? kept : pool).slice(0, MAX_VISIBLE_SPLIT_PANES);
}

/** One more; the one that was shown longest makes room for it, unless somebody writes in that. */
export function pinVisibleId(ids: string[], id: string, writtenInId?: string): string[] {
  if (ids.includes(id)) return ids;
  const longest = ids.findIndex((other) => other !== writtenInId);
  return [...(ids.length < MAX_VISIBLE_SPLIT_PANES ? ids : ids.toSpliced(longest, 1)), id];
}

/** The last pane never closes. */
export const closeVisibleId = (ids: string[], id: string): string[] =>
  ids.length > 1 ? ids.filter((other) => other !== id) : ids;
