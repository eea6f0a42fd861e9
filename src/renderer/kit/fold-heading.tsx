import type { ReactNode } from 'react';
import { cn } from '../lib/cn';
import { ChevronIcon } from './chevron-icon';

/** In pixels, the gap to the group before it included. */
export const FOLD_HEADING_HEIGHT = 54;

interface Props {
  label: ReactNode;
  count: number;
  /** 16 px wide, as in the rows. */
  glyph: ReactNode;
  /** Brings the glyph and the label over those of the rows. */
  glyphClassName?: string;
  isOpen: boolean;
  onToggle: () => void;
}

/** Over the card of a group in a page's list: folds it up and opens it. */
export const FoldHeading = ({ label, count, glyph, glyphClassName, isOpen, onToggle }: Props) => (
  <h2 className="pt-5 pb-1.5">
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onToggle}
      className="flex h-7 items-center rounded-md pr-2 text-ui font-medium text-secondary hover:text-ink"
    >
      <ChevronIcon expanded={isOpen} size={14} sideways className="text-muted" />
      <span className={cn('ml-0.75 flex w-4 justify-center', glyphClassName)}>{glyph}</span>
      <span className="ml-3">{label}</span> <span className="ml-2 font-normal text-muted tabular-nums">{count}</span>
    </button>
  </h2>
);
