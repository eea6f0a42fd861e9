import type { ComponentProps } from 'react';
import { cn } from '../lib/cn';

/** Something that only scrolls. It is a stop of the Tab key, in a dialog too, since the keys scroll what has the focus. */
export function ScrollBox({ className, ...rest }: ComponentProps<'div'>) {
  // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll what has the focus
  return <div tabIndex={0} {...rest} className={cn('overflow-auto -outline-offset-2', className)} />;
}
