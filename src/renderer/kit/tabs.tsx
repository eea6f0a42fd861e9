/*
 * Draws a row of tabs and leaves both the choice and the panels to the caller. A press calls
 * `onChange` with the tab's id, and the underline moves once that id comes back as `active`. Key
 * presses anywhere in the row go to `moveFocus`, which finds the tabs by their role.
 */
import type { LucideIcon } from 'lucide-react';
import { cn } from '../lib/cn';
import { moveFocus } from './arrow-keys';

export interface TabItem<Id extends string> {
  /**
   * Also the React key, so it must be unique within the row.
   */
  id: Id;
  label: string;
  icon?: LucideIcon;
  /** Shown as a pill when above 0. */
  count?: number;
}

/**
 * A pill needs a `count`: undefined shows none even with `showZero`, 0 shows one only with it, and
 * 3 shows one either way.
 */
interface Props<Id extends string> {
  tabs: readonly TabItem<Id>[];
  active: Id;
  onChange: (id: Id) => void;
  label?: string;
  /** A count of 0 has its pill too. */
  showZero?: boolean;
}

/** `--tab-space`, set around them, brings them closer together where they don't fit. */
export function Tabs<Id extends string>({ tabs, active, onChange, label, showZero = false }: Props<Id>) {
  return (
    <div
      role="tablist"
      aria-label={label}
      onKeyDown={(event) => moveFocus(event, '[role=tab]', 'x')}
      // The row scrolls where it doesn't fit, so the underline lies inside it.
      className="flex overflow-x-auto overflow-y-hidden shadow-[inset_0_-1px_0_var(--color-line)] [scrollbar-width:none]"
    >
      {tabs.map(({ id, label: name, icon: Icon, count }) => {
        const on = id === active;
        // Only the active tab is a stop for the Tab key. If `active` matches no tab, each becomes
        // a stop, since -1 on all of them would shut the keyboard out of the row. With tabs a and
        // b, `active` b gives -1 and 0, while `active` c gives 0 and 0.
        return (
          <button
            key={id}
            type="button"
            role="tab"
            aria-selected={on}
            tabIndex={on || !tabs.some((tab) => tab.id === active) ? 0 : -1}
            onClick={() => onChange(id)}
            className={cn(
              'relative flex h-9 shrink-0 items-center gap-1.5 px-(--tab-space,10px) text-ui whitespace-nowrap transition-colors duration-(--time-hover) -outline-offset-2',
              on
                ? 'text-ink after:absolute after:inset-x-[calc(var(--tab-space,10px)-2px)] after:bottom-0 after:h-px after:bg-inverse'
                : 'text-muted hover:text-ink',
            )}
          >
            {Icon && <Icon size={14} />}
            {name}
            {count !== undefined && (count > 0 || showZero) && (
              <span
                className={cn(
                  'inline-flex h-4 min-w-4 items-center justify-center rounded-full px-1 text-2xs tabular-nums',
                  on ? 'bg-inverse text-on-inverse' : 'bg-control text-secondary',
                )}
              >
                {count}
              </span>
            )}
          </button>
        );
      })}
    </div>
  );
}
