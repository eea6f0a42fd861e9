/**
 * Brings an item into the middle of its row, which has to be positioned. Only the row scrolls: `scrollIntoView` would move
 * the page around it as well.
 */
export function scrollInRow(row: HTMLElement | null, item: string, behavior?: ScrollBehavior): void {
  const found = row?.querySelector<HTMLElement>(item);
  if (found) row!.scrollTo?.({ left: found.offsetLeft - (row!.clientWidth - found.offsetWidth) / 2, behavior });
}
