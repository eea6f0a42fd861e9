import { cn } from '../lib/cn';

export interface SwitchProps {
  checked: boolean;
  onChange: (next: boolean) => void;
  disabled?: boolean;
  /** The accessible name; a `label` element around the switch does as well. */
  label?: string;
}

const ON = { accent: 'bg-accent', success: 'bg-success' };

interface Props extends SwitchProps {
  size?: 'md' | 'lg';
  /** Workspace settings use the success tone. */
  tone?: keyof typeof ON;
}

/** A switch that shows what it is told; pressing it only asks for the opposite. */
export function Switch({ checked, onChange, disabled, label, size = 'md', tone = 'accent' }: Props) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      aria-label={label}
      disabled={disabled}
      onClick={() => onChange(!checked)}
      className={cn(
        // The hit area is higher than the track.
        'relative inline-flex shrink-0 items-center rounded-full transition-colors duration-150 before:absolute before:inset-x-0 before:-inset-y-1 disabled:pointer-events-none',
        size === 'lg' ? 'h-6 w-10 disabled:opacity-40' : 'h-5 w-9 disabled:opacity-50',
        checked && ON[tone],
        !checked && (tone === 'success' ? 'bg-control-strong ring-1 ring-line-strong ring-inset' : 'bg-line-strong'),
      )}
    >
      <span
        className={cn(
          'absolute left-0 rounded-full bg-white shadow-knob transition-transform duration-150',
          size === 'lg' ? 'size-5' : 'size-4',
          checked ? 'translate-x-4.5' : 'translate-x-0.5',
        )}
      />
    </button>
  );
}
