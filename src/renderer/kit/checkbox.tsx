import { Check } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cn } from '../lib/cn';

interface Props extends Omit<ComponentProps<'input'>, 'type' | 'onChange' | 'checked'> {
  checked: boolean;
  onChange: (next: boolean) => void;
}

export function Checkbox({ checked, onChange, className, ...rest }: Props) {
  return (
    // The hit area is larger than the box.
    <span className="relative -m-1.5 inline-flex size-7 shrink-0 items-center justify-center">
      <input
        type="checkbox"
        checked={checked}
        onChange={(event) => onChange(event.target.checked)}
        className="peer absolute inset-0 m-0 size-full opacity-0"
        {...rest}
      />
      <span
        aria-hidden
        className={cn(
          'pointer-events-none inline-flex size-4 items-center justify-center rounded-xs border border-line-strong bg-page outline-offset-2 peer-checked:border-accent-fill peer-checked:bg-accent-fill peer-checked:text-white peer-focus-visible:outline-2 peer-focus-visible:outline-focus peer-disabled:opacity-50',
          className,
        )}
      >
        {checked && <Check size={11} strokeWidth={2.5} />}
      </span>
    </span>
  );
}
