import { cn } from '../lib/cn';

/** For a long list, in which the rows themselves make up the card: the first and the last have its corners. */
export const cardRowClass = (isFirst: boolean, isLast: boolean): string =>
  cn(
    'overflow-hidden border-x border-b border-line bg-surface',
    isFirst && 'rounded-t-lg border-t',
    isLast && 'rounded-b-lg',
  );

/** What such a row holds in the lists of whole pages. */
export const LIST_ROW_CLASS =
  'flex h-14 items-center gap-3 px-4 transition-colors duration-(--time-hover) -outline-offset-2 hover:bg-control/50';

const ROW_HEIGHT = 57;

/** In pixels with the lines: the first row of a card has one above it too. */
export const listRowHeight = (isFirst: boolean): number => ROW_HEIGHT + Number(isFirst);
