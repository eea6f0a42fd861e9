/** The look of the small buttons on a post; they are pressed from 28 px around. */
export const ACTION_BTN =
  'relative inline-flex h-6 items-center gap-1 rounded-md px-1.5 text-xs text-muted select-none transition-colors duration-(--time-hover) after:absolute after:-inset-0.5 hover:bg-control hover:text-ink';
