import type { MouseEvent, ReactNode, Ref } from 'react';
import { cn } from '../../lib/cn';

/** Marks the active row at its left edge. */
const ACTIVE_BAR_CLASS = 'absolute top-1/2 left-0 h-4 w-[3px] -translate-y-1/2 rounded-r-full bg-accent';

/** The look of a space, an agent or a conversation in the side panel. */
export const navRowClass = (active: boolean, extra?: string): string =>
  cn(
    'relative flex w-full items-center gap-2.5 rounded-md px-2 text-left text-base transition-colors duration-(--time-hover)',
    active
      ? 'bg-raised text-ink shadow-raised ring-1 ring-line ring-inset'
      : 'text-secondary hover:bg-control hover:text-ink',
    extra,
  );

export const GroupLabel = ({ children }: { children: ReactNode }) => (
  <div className="px-2 pt-2 pb-1 text-xs text-muted">{children}</div>
);

/** A button of a row that shows while the row is pointed at or has the focus. */
export const ROW_ACTION_CLASS =
  'relative z-2 opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100 aria-expanded:opacity-100';

interface Props {
  /** Of the main button. */
  ref?: Ref<HTMLButtonElement>;
  /** The name of the row's main button. */
  label: string;
  title?: string;
  active: boolean;
  onSelect: () => void;
  className?: string;
  children: ReactNode;
}

/**
 * A row that leads somewhere. Buttons can't hold buttons, so its main one lies over the content, and what has a press of
 * its own lies above that (`relative z-2`). So does a mark with a tooltip, whose press counts as the row's.
 */
export function NavRow({ ref, label, title, active, onSelect, className, children }: Props) {
  const selectByMark = ({ target, currentTarget }: MouseEvent) => {
    // The clicks in a row's menu and question arrive here as well.
    const isInRow = target instanceof Element && currentTarget.contains(target);
    if (isInRow && !target.closest('button, input')) onSelect();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the keys have the main button
    <div
      onClick={selectByMark}
      className={navRowClass(active, cn('group/row shrink-0 [&_span[title]]:relative [&_span[title]]:z-2', className))}
    >
      {active && <span aria-hidden className={ACTIVE_BAR_CLASS} />}
      <button
        ref={ref}
        type="button"
        aria-label={label}
        title={title}
        aria-current={active ? 'page' : undefined}
        // What is open already keeps the keys in its composer.
        onMouseDown={(event) => {
          if (active && !document.activeElement?.closest('[data-section]')) event.preventDefault();
        }}
        onClick={onSelect}
        className="absolute inset-0 z-1 rounded-md -outline-offset-2"
      />
      {children}
    </div>
  );
}

/** The way to add the thing that a list lacks. */
export const DASHED_BUTTON_CLASS =
  'flex h-8 w-full shrink-0 items-center justify-center gap-1.5 rounded-md border border-dashed border-line-strong text-ui text-secondary transition-colors duration-(--time-hover) hover:bg-control hover:text-ink';
