import type { ComponentProps } from 'react';
import { cn } from '../lib/cn';

/** The look of one-line fields, also for those that aren't an `Input`. */
export const inputClass =
  'h-8 w-full rounded-md border border-line bg-page px-2.5 text-ui text-ink transition-colors duration-(--time-hover) hover:border-line-strong focus:border-accent focus:outline-none disabled:pointer-events-none disabled:opacity-50 aria-invalid:border-danger';

export function Input({ className, ...rest }: ComponentProps<'input'>) {
  return <input className={cn(inputClass, className)} {...rest} />;
}
