import { type ClassValue, clsx } from 'clsx';
import { extendTailwindMerge } from 'tailwind-merge';

// Our own sizes have to be known by name: otherwise `text-ui` counts as a colour and a later `text-muted` drops it.
const merge = extendTailwindMerge({
  extend: {
    theme: {
      text: ['ui'],
      shadow: ['knob', 'raised', 'pop', 'dialog'],
      animate: ['live', 'late', 'wait', 'rise'],
      ease: ['spring'],
    },
  },
});

/** One class text; of two classes of the same kind the later one stays. */
export function cn(...classes: ClassValue[]): string {
  return merge(clsx(classes));
}
