import { ChevronDown } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cn } from '../lib/cn';
import { inputClass } from './input';

/** The system's own list of choices in our dress; `className` dresses the select, `boxClassName` its place. */
export function Select({
  className,
  boxClassName,
  children,
  ...rest
}: ComponentProps<'select'> & { boxClassName?: string }) {
  return (
    <span className={cn('relative inline-flex w-full', boxClassName)}>
      <select className={cn(inputClass, 'appearance-none truncate pr-8', className)} {...rest}>
        {children}
      </select>
      <ChevronDown size={14} className="pointer-events-none absolute top-1/2 right-2.5 -translate-y-1/2 text-muted" />
    </span>
  );
}
