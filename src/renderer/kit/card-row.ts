import { cn } from '../lib/cn';

/** For a long list, in which the rows themselves make up the card: the first and the last have its corners. */
export const cardRowClass = (isFirst: boolean, isLast: boolean): string =>
  cn(
    'overflow-hidden border-x border-b border-line bg-surface',
    isFirst && 'rounded-t-lg border-t',
    isLast && 'rounded-b-lg',
  );
