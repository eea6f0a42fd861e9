import { Check } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { cn } from '../lib/cn';

export interface RadioCard<V extends string> {
  value: V;
  label: ReactNode;
  description?: ReactNode;
  title?: string;
  disabled?: boolean;
}

interface Props<V extends string> {
  /** What the choice is about, for assistive technology. */
  label: string;
  value: V | null;
  options: readonly RadioCard<V>[];
  onChange: (value: V) => void;
  /** How the cards are laid out; two columns when absent. */
  className?: string;
}

/** One choice out of a few, each with room for a description. */
export function RadioCards<V extends string>({ label, value, options, onChange, className }: Props<V>) {
  const name = useId();
  return (
    <div role="radiogroup" aria-label={label} className={cn('grid grid-cols-2 gap-2', className)}>
      {options.map((option) => (
        <label
          key={option.value}
          title={option.title}
          className={cn(
            'relative flex min-w-0 flex-col rounded-md border border-line bg-page px-2.5 py-2 text-left transition-colors duration-(--time-hover) has-focus-visible:outline-2 has-focus-visible:outline-offset-2 has-focus-visible:outline-focus has-disabled:pointer-events-none has-disabled:opacity-50',
            option.value === value ? 'border-accent bg-accent-soft' : 'hover:border-line-strong',
          )}
        >
          <input
            type="radio"
            name={name}
            className="sr-only"
            checked={option.value === value}
            disabled={option.disabled}
            onChange={() => onChange(option.value)}
          />
          <span
            className={cn(
              'flex min-w-0 items-center gap-1.5 text-ui font-medium text-ink',
              option.value === value && 'pr-3.5',
            )}
          >
            {option.label}
          </span>
          {option.description && <span className="text-sm text-muted">{option.description}</span>}
          {option.value === value && (
            <Check size={14} strokeWidth={2} className="absolute top-2.5 right-2.5 text-accent-text" />
          )}
        </label>
      ))}
    </div>
  );
}
