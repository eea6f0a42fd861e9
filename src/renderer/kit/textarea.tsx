import type { ComponentProps } from 'react';
import { cn } from '../lib/cn';
import { inputClass } from './input';

export function Textarea({ className, rows = 4, ...rest }: ComponentProps<'textarea'>) {
  return <textarea rows={rows} className={cn(inputClass, 'h-auto resize-y py-2 leading-5', className)} {...rest} />;
}
