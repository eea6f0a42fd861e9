import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn';

interface Props {
  /** The same for all rows of one choice. */
  name: string;
  checked: boolean;
  disabled?: boolean;
  title?: string;
  onSelect: () => void;
  className?: string;
  children: ReactNode;
}

/**
 * One line of a choice, with room for a picture and two lines of text. Why it can't be chosen has to stay readable, so a
 * disabled row fades only those of its parts that follow `group-has-disabled`.
 */
export function RadioRow({ name, checked, disabled = false, title, onSelect, className, children }: Props) {
  return (
    <label
      title={title}
      className={cn(
        'group relative flex min-w-0 items-center gap-3 rounded-md border border-line bg-page px-2.5 text-left transition-colors duration-(--time-hover) has-focus-visible:outline-2 has-focus-visible:-outline-offset-1 has-focus-visible:outline-focus',
        checked && 'border-accent bg-accent-soft',
        !checked && !disabled && 'hover:border-line-strong',
        className,
      )}
    >
      <input type="radio" name={name} className="sr-only" checked={checked} disabled={disabled} onChange={onSelect} />
      {children}
      <span className="flex size-4 shrink-0 items-center justify-center">
        {checked && <Check size={14} strokeWidth={2} className="text-accent-text" />}
      </span>
    </label>
  );
}
