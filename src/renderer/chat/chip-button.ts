/** The look of a chip that can be pressed. */
export const chipButtonClass =
  'inline-flex h-6 items-center gap-1.5 rounded-md border border-line bg-surface px-2 text-xs whitespace-nowrap text-secondary transition-colors duration-(--time-hover) hover:bg-control hover:text-ink';
