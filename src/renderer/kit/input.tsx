import { type ComponentProps, useImperativeHandle, useRef } from 'react';
import { cn } from '../lib/cn';
import { useAutoFocus } from './use-auto-focus';

/** The look of one-line fields, also for those that aren't an `Input`. */
export const inputClass =
  'h-8 w-full rounded-md border border-line bg-page px-2.5 text-ui text-ellipsis text-ink transition-colors duration-(--time-hover) hover:border-line-strong focus:border-accent focus:outline-none disabled:pointer-events-none disabled:opacity-50 aria-invalid:border-danger';

export function Input({ ref, className, ...rest }: ComponentProps<'input'>) {
  const field = useRef<HTMLInputElement>(null);
  useImperativeHandle(ref, () => field.current!, []);
  useAutoFocus(field, rest.autoFocus);
  return <input ref={field} className={cn(inputClass, className)} {...rest} />;
}
