/*
 * Wraps a textarea that starts with its caret at the end.
 */
import { type ComponentProps, useImperativeHandle, useLayoutEffect, useRef } from 'react';
import { cn } from '../lib/cn';
import { moveCaretToEnd } from '../lib/replace-as-typed';
import { inputClass } from './input';
import { useAutoFocus } from './use-auto-focus';

export function Textarea({ ref, className, rows = 4, ...rest }: ComponentProps<'textarea'>) {
  const field = useRef<HTMLTextAreaElement>(null);
  // The hooks below need the element too, so the component keeps its own ref and shares the
  // element through the caller's.
  useImperativeHandle(ref, () => field.current!, []);
  // On mount this runs before the effect in which `useAutoFocus` takes the focus.
  useLayoutEffect(() => moveCaretToEnd(field.current!), []);
  useAutoFocus(field, rest.autoFocus);
  return (
    <textarea
      ref={field}
      rows={rows}
      className={cn(inputClass, 'h-auto resize-y py-2 leading-5', className)}
      {...rest}
    />
  );
}
