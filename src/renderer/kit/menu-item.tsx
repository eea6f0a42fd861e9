import { Check, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn';
import { useClosePopover } from './popover';

/** The look of a row in a menu, for links as well. In a low window the longest menu still fits. */
export const menuRowClass =
  'flex h-8 w-full shrink-0 items-center gap-2 rounded-sm px-2 text-left text-ui text-secondary transition-colors duration-(--time-hover) -outline-offset-2 hover:bg-control hover:text-ink disabled:pointer-events-none disabled:opacity-50 [@media(max-height:600px)]:h-7';

/** A label with a small line under it, in a row that is high enough for both. */
export const menuLabel = (label: ReactNode, about?: string) => (
  <span className="min-w-0">
    <span className="block truncate">{label}</span>
    {about && (
      <span aria-hidden className="block truncate text-xs text-muted">
        {about}
      </span>
    )}
  </span>
);
export const WITH_ABOUT = 'h-11 [@media(max-height:600px)]:h-10';

interface Props {
  icon?: LucideIcon;
  /** The label. */
  children: ReactNode;
  /** What it does, where the label may mean more than one thing. */
  about?: string;
  hint?: string;
  onSelect: () => void;
  danger?: boolean;
  disabled?: boolean;
  /** One of several choices: a check stands for its icon while it is the current one. */
  checked?: boolean;
  /** Something that is on or off: tinted while it is on. */
  active?: boolean;
  /** It has just done its work: its icon has the colour of success. */
  done?: boolean;
  /** The menu stays open. */
  keepOpen?: boolean;
}

export function MenuItem({
  icon,
  children,
  about,
  hint,
  onSelect,
  danger,
  disabled,
  checked,
  active,
  done,
  keepOpen,
}: Props) {
  const close = useClosePopover();
  const Icon = checked ? Check : icon;
  return (
    <button
      type="button"
      {...(checked === undefined ? { role: 'menuitem' } : { role: 'menuitemradio', 'aria-checked': checked })}
      {...(active !== undefined && { role: 'menuitemcheckbox', 'aria-checked': active })}
      aria-description={about}
      disabled={disabled}
      onClick={({ detail }) => {
        // While the menu fades out, the second half of a double click still meets it.
        if (!keepOpen && detail > 1) return;
        if (!keepOpen) close();
        onSelect();
      }}
      className={cn(
        menuRowClass,
        about && WITH_ABOUT,
        active && 'text-accent-text hover:text-accent-text',
        danger && 'text-danger-text hover:bg-danger-soft hover:text-danger-text',
      )}
    >
      {(Icon || checked !== undefined) && (
        <span className={cn('flex size-4 shrink-0 items-center justify-center', done && 'text-success-text')}>
          {Icon && <Icon size={16} strokeWidth={checked ? 2 : 1.75} />}
        </span>
      )}
      {menuLabel(children, about)}
      {hint && <span className="ml-auto shrink-0 pl-3 text-xs text-faint">{hint}</span>}
    </button>
  );
}
