/*
 * Draws a row of buttons in which the one whose value equals `value` looks pressed. It keeps no
 * choice of its own: a press calls `onChange`, and the look changes only when the caller passes
 * the new `value` back.
 */
import type { LucideIcon } from 'lucide-react';
import { cn } from '../lib/cn';
import { Count } from './count';

interface Props<V extends string> {
  value: V;
  /**
   * Each `value` is also the React key, so no two options may share one. Without a `count`,
   * `Count` gets 0.
   */
  options: readonly { value: V; label: string; title?: string; icon?: LucideIcon; count?: number }[];
  /**
   * Also called for a press on the option that is already chosen.
   */
  onChange: (value: V) => void;
  /**
   * Goes on the fieldset, which disables all the buttons inside it.
   */
  disabled?: boolean;
  /** The accessible name of the group. */
  label?: string;
  className?: string;
}

/** A few exclusive views or values side by side. */
export function Segmented<V extends string>({ value, options, onChange, disabled, label, className }: Props<V>) {
  return (
    <fieldset
      aria-label={label}
      disabled={disabled}
      className={cn('inline-flex shrink-0 rounded-md border border-line bg-surface p-px', className)}
    >
      {options.map(({ value: option, label: name, title, icon: Icon, count = 0 }) => (
        <button
          key={option}
          type="button"
          title={title}
          aria-pressed={option === value}
          onClick={() => onChange(option)}
          className={cn(
            'relative inline-flex h-6 items-center gap-1.5 rounded-sm px-2 text-xs whitespace-nowrap transition-colors duration-(--time-hover) before:absolute before:inset-x-0 before:-inset-y-0.5 disabled:pointer-events-none disabled:opacity-50',
            option === value ? 'bg-control text-ink' : 'text-muted hover:text-ink',
          )}
        >
          {Icon && <Icon size={14} />}
          {name}
          <Count value={count} />
        </button>
      ))}
    </fieldset>
  );
}
