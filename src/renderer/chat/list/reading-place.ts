import { createContext } from 'react';

/** The row at the view's upper edge, and how much of it lies above: a share, which holds at any width. */
export interface ReadingPlace {
  key: string;
  share: number;
}

/** Where the reader is in each conversation that they have left the end of, for layouts that draw them anew. */
export const ReadingPlaces = createContext<Map<string, ReadingPlace> | null>(null);

export function readingPlaceIn(view: HTMLElement, list: HTMLElement): ReadingPlace | undefined {
  const edge = view.getBoundingClientRect().top;
  for (const row of list.querySelectorAll<HTMLElement>(':scope > [data-row]')) {
    const { top, bottom, height } = row.getBoundingClientRect();
    if (bottom > edge) return { key: row.dataset.row!, share: Math.max(0, edge - top) / height };
  }
}

export const drawnRow = (list: HTMLElement, key: string): Element | null =>
  list.querySelector(`:scope > [data-row="${CSS.escape(key)}"]`);

/** False when its row isn't there any more. */
export function returnTo({ key, share }: ReadingPlace, view: HTMLElement, list: HTMLElement): boolean {
  const box = drawnRow(list, key)?.getBoundingClientRect();
  if (box) view.scrollTop += box.top + share * box.height - view.getBoundingClientRect().top;
  return box !== undefined;
}
