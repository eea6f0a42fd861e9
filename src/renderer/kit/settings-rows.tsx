/*
 * Builds the parts of a settings panel: a section puts a heading over a column of children, which
 * can be plain rows with a control at the right or rows that are one large button. Both kinds of
 * row start from `ROW_BASE` and the same icon tile, so they line up when mixed. Nothing here holds
 * state; a press goes straight to the caller's `onClick`.
 */
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn';

/** The look of one row of a settings panel. */
export const ROW_BASE = 'flex w-full items-center gap-3 rounded-lg border border-line bg-page px-3.5 py-3 text-left';

/** For a `Select` inside a settings row. */
export const SELECT_CLASS = 'h-9 min-w-44 bg-control text-base';

type Tone = 'default' | 'danger';

interface Section {
  title: string;
  description?: ReactNode;
  children: ReactNode;
}

export function SettingsSection({ title, description, children }: Section) {
  return (
    <section>
      <h3 className="font-semibold text-ink">{title}</h3>
      {description && <p className="text-sm text-muted">{description}</p>}
      <div className="mt-2.5 flex flex-col gap-2">{children}</div>
    </section>
  );
}

/**
 * Gives nothing without an icon, so both kinds of row pass theirs on unchecked, and the text then
 * starts at the row's left padding.
 */
function RowIcon({ icon: Icon, tone = 'default' }: { icon?: LucideIcon; tone?: Tone }) {
  if (!Icon) return null;
  return (
    <span
      className={cn(
        'flex size-8 shrink-0 items-center justify-center rounded-md',
        tone === 'danger' ? 'bg-danger-soft text-danger' : 'bg-control text-secondary',
      )}
    >
      <Icon size={16} />
    </span>
  );
}

interface Row {
  icon?: LucideIcon;
  title: ReactNode;
  description?: ReactNode;
  /**
   * Keeps its own width, while the text beside it takes the rest and may shrink.
   */
  control?: ReactNode;
}

export function SettingsRow({ icon, title, description, control }: Row) {
  return (
    <div className={ROW_BASE}>
      <RowIcon icon={icon} />
      <div className="min-w-0 flex-1">
        <div className="text-ink">{title}</div>
        {description && <div className="text-sm leading-snug text-muted">{description}</div>}
      </div>
      {control && <div className="shrink-0">{control}</div>}
    </div>
  );
}

interface Action {
  icon?: LucideIcon;
  title: string;
  /**
   * Cut to one line with an ellipsis, whereas the description of a `SettingsRow` wraps.
   */
  description?: string;
  onClick: () => void;
  disabled?: boolean;
  tone?: Tone;
  /**
   * Lies inside the button, so it must not be a button or link itself: HTML allows no interactive
   * content there.
   */
  trailing?: ReactNode;
}

/**
 * The text sits in spans shown as blocks, not in divs as in `SettingsRow`, because a button may
 * hold only phrasing content.
 */
export function SettingsAction({ icon, title, description, onClick, disabled, tone = 'default', trailing }: Action) {
  const danger = tone === 'danger';
  return (
    <button
      type="button"
      onClick={onClick}
      disabled={disabled}
      className={cn(
        ROW_BASE,
        'transition-colors duration-(--time-hover) disabled:pointer-events-none disabled:opacity-50',
        danger ? 'border-danger-line/70 bg-danger-soft/40 hover:border-danger-line' : 'hover:border-line-strong',
      )}
    >
      <RowIcon icon={icon} tone={tone} />
      <span className="min-w-0 flex-1">
        <span className={cn('block', danger ? 'text-danger-text' : 'text-ink')}>{title}</span>
        {description && <span className="block truncate text-sm text-muted">{description}</span>}
      </span>
      {trailing}
    </button>
  );
}
