import { createContext, isValidElement, type KeyboardEvent, useContext, useId, useState } from 'react';
import { cn } from '../../../lib/cn';
import { lookUp } from '../../../lib/look-up';
import type { ElementProps } from './element';

/** How many cards enclose an element. */
export const CardDepthContext = createContext(0);

const MAX_WIDTHS = { sm: 'max-w-80', md: 'max-w-96', lg: 'max-w-112' };

export function Card({ props: { title, description, maxWidth, centered }, children }: ElementProps<'Card'>) {
  const depth = useContext(CardDepthContext);
  return (
    <div
      className={cn(
        'flex w-full min-w-0 flex-col gap-3 border border-line',
        depth === 0 ? 'rounded-lg bg-surface p-4' : 'rounded-md bg-sunken p-3',
        lookUp(MAX_WIDTHS, maxWidth ?? 'full'),
        centered && 'mx-auto',
      )}
    >
      {(title || description) && (
        <div>
          {title && <div className={cn('font-semibold', depth === 0 ? 'text-[13.5px]' : 'text-ui')}>{title}</div>}
          {description && <div className="text-sm text-muted">{description}</div>}
        </div>
      )}
      <CardDepthContext value={depth + 1}>{children}</CardDepthContext>
    </div>
  );
}

const GAPS = { none: 'gap-0', sm: 'gap-1.5', md: 'gap-2.5', lg: 'gap-3.5', xl: 'gap-5' };
const ALIGNS = { start: 'items-start', center: 'items-center', end: 'items-end', stretch: 'items-stretch' };
const JUSTIFIES = {
  start: 'justify-start',
  center: 'justify-center',
  end: 'justify-end',
  between: 'justify-between',
  around: 'justify-around',
};

export function Stack({ props: { direction, gap, align, justify }, children }: ElementProps<'Stack'>) {
  return (
    <div
      className={cn(
        'flex max-w-full min-w-0',
        direction === 'horizontal' ? 'flex-wrap @md:flex-nowrap' : 'flex-col',
        lookUp(GAPS, gap ?? 'md'),
        lookUp(ALIGNS, align ?? 'stretch'),
        lookUp(JUSTIFIES, justify ?? 'start'),
      )}
    >
      {children}
    </div>
  );
}

const GRID_COLUMNS = [
  'grid-cols-1',
  'grid-cols-1 @md:grid-cols-2',
  'grid-cols-1 @md:grid-cols-2 @xl:grid-cols-3',
  'grid-cols-2 @md:grid-cols-4',
  'grid-cols-2 @md:grid-cols-3 @xl:grid-cols-5',
  'grid-cols-2 @md:grid-cols-3 @xl:grid-cols-6',
];

export function Grid({ props: { columns, gap }, children }: ElementProps<'Grid'>) {
  const count = Math.min(GRID_COLUMNS.length, Math.max(1, Math.round(columns ?? 2)));
  return (
    <div className={cn('grid w-full', GRID_COLUMNS[count - 1], lookUp(GAPS, gap ?? 'md'))}>
      {children.filter(isValidElement).map((child) => (
        // What stands in a cell answers to the cell's width.
        <div key={child.key} className="@container grid grid-cols-1">
          {child}
        </div>
      ))}
    </div>
  );
}

export function Separator({ props: { orientation } }: ElementProps<'Separator'>) {
  const isVertical = orientation === 'vertical';
  return (
    <hr
      aria-orientation={isVertical ? 'vertical' : 'horizontal'}
      className={cn('border-0 bg-line', isVertical ? 'h-auto w-px shrink-0 self-stretch' : 'h-px w-full')}
    />
  );
}

const TAB_STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

export function Tabs({ props, children }: ElementProps<'Tabs'>) {
  const tabs = props.tabs ?? [];
  const [active, setActive] = useState(props.defaultValue ?? tabs[0]?.value ?? '');
  const prefix = useId();
  const idOf = (kind: 'tab' | 'panel', value: string) => `${prefix}-${kind}-${encodeURIComponent(value)}`;
  if (tabs.length === 0) return <div className="flex w-full flex-col gap-3">{children}</div>;

  const position = Math.max(
    0,
    tabs.findIndex(({ value }) => value === active),
  );
  const onKeyDown = (event: KeyboardEvent) => {
    const step = TAB_STEPS[event.key];
    if (!step || tabs.length < 2) return;
    event.preventDefault();
    const next = (position + step + tabs.length) % tabs.length;
    setActive(tabs[next]!.value);
    (event.currentTarget.children[next] as HTMLElement).focus();
  };
  const panels = children.filter((child, index) => child && tabs[index]?.value === active);
  return (
    <div className="flex w-full min-w-0 flex-col gap-3">
      <div
        role="tablist"
        onKeyDown={onKeyDown}
        className="flex w-fit max-w-full flex-wrap rounded-md border border-line p-px"
      >
        {tabs.map(({ label, value }, index) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: values may repeat
            key={index}
            type="button"
            role="tab"
            id={idOf('tab', value)}
            aria-controls={idOf('panel', value)}
            aria-selected={value === active}
            tabIndex={index === position ? 0 : -1}
            onClick={() => setActive(value)}
            className="min-h-7 rounded-sm px-2.5 text-ui text-muted transition-colors duration-(--time-hover) hover:text-ink aria-selected:bg-control aria-selected:text-ink"
          >
            {label}
          </button>
        ))}
      </div>
      {panels.length > 0 && (
        <div
          role="tabpanel"
          id={idOf('panel', active)}
          aria-labelledby={idOf('tab', active)}
          className="flex flex-col gap-3"
        >
          {panels}
        </div>
      )}
    </div>
  );
}
