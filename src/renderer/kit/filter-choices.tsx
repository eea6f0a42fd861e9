import type { ReactNode } from 'react';
import { cn } from '../lib/cn';

interface FilterChoice {
  /** Empty for the choice that clears the filter. */
  id: string;
  name: string;
  count?: number;
  mark?: ReactNode;
}

const LOOKS = {
  chips: {
    box: 'flex-wrap gap-1.5',
    choice: 'h-7 max-w-full border border-line bg-surface text-xs',
    chosen: 'aria-pressed:border-accent-line aria-pressed:bg-accent-soft aria-pressed:text-accent-text',
  },
  rows: {
    box: 'flex-col gap-px',
    choice: 'h-8 justify-between',
    chosen: 'bg-raised font-medium text-ink shadow-raised ring-1 ring-line ring-inset',
  },
};

interface Props {
  label: string;
  look: keyof typeof LOOKS;
  choices: FilterChoice[];
  chosen: string;
  onChoose: (id: string) => void;
  className?: string;
}

/** One filter out of many: chips that wrap, or rows below each other. */
export function FilterChoices({ label, look, choices, chosen, onChoose, className }: Props) {
  return (
    <fieldset aria-label={label} className={cn('flex min-w-0', LOOKS[look].box, className)}>
      {choices.map(({ id, name, count, mark }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === chosen}
          onClick={() => onChoose(id)}
          className={cn(
            'flex items-center gap-1.5 rounded-md px-2 text-secondary -outline-offset-2 transition-colors duration-(--time-hover) hover:bg-control hover:text-ink',
            LOOKS[look].choice,
            id === chosen && LOOKS[look].chosen,
          )}
        >
          {mark}
          <span className="truncate">{name}</span>{' '}
          {count !== undefined && <span className="text-xs text-muted tabular-nums">{count}</span>}
        </button>
      ))}
    </fieldset>
  );
}
