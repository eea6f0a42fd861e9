// biome-ignore-all lint/suspicious/noArrayIndexKey: the items of a spec have no identity but their place

import { useContext } from 'react';
import { ScrollBox } from '../../../kit/scroll-box';
import { cn } from '../../../lib/cn';
import { lookUp } from '../../../lib/look-up';
import type { ElementProps } from './element';
import { CardDepthContext } from './layout';

const looksNumeric = (text: string) => /^(?:[+-]\s*)?(?:[$€£]\s*)?\d[\d,.\s]*%?$/.test(text.trim());

/** More than a visual has room to fill. Empty ones cost a few letters each, and would be millions. */
const [MAX_COLUMNS, MAX_CELLS] = [200, 20_000];

export function Table({ props }: ElementProps<'Table'>) {
  const depth = useContext(CardDepthContext);
  const columns = (props.columns ?? []).slice(0, MAX_COLUMNS);
  const shown = (props.rows ?? []).slice(0, MAX_CELLS / Math.max(1, columns.length));
  const rows = shown.map((row) => row.map((cell) => String(cell ?? '')));
  const aligns = columns.map((_, at) =>
    rows.length > 0 && rows.every((row) => !row[at] || looksNumeric(row[at])) ? 'text-right tabular-nums' : 'text-left',
  );
  const cell = cn('px-2.5 py-2 align-top', depth > 0 && 'first:pl-0 last:pr-0');
  return (
    <div className="w-full min-w-0">
      <ScrollBox className={cn(depth === 0 && 'rounded-lg border border-line bg-surface')}>
        <table className="w-full text-ui">
          <thead>
            <tr className="text-[10.5px]/4 tracking-[0.06em] text-muted uppercase">
              {columns.map((name, at) => (
                <th key={at} scope="col" className={cn(cell, 'font-medium', aligns[at])}>
                  {name}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.map((row, index) => (
              <tr key={index} className="border-t border-line">
                {aligns.map((align, at) => (
                  <td key={at} className={cn(cell, align)}>
                    {row[at]}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </ScrollBox>
      {props.caption && <p className="mt-1 text-2xs text-faint">{props.caption}</p>}
    </div>
  );
}

export function Progress({ props: { value, max, label } }: ElementProps<'Progress'>) {
  const end = max && max > 0 ? max : 100;
  const now = Math.min(end, Math.max(0, value ?? 0));
  return (
    <div className="w-full min-w-0">
      {label && <div className="mb-1.5 text-xs text-muted">{label}</div>}
      <div
        role="progressbar"
        aria-label={label || 'Progress'}
        aria-valuenow={now}
        aria-valuemin={0}
        aria-valuemax={end}
        className="h-1.5 overflow-hidden rounded-full bg-control"
      >
        <div
          className="h-full rounded-full bg-accent transition-[width] duration-(--time-turn)"
          style={{ width: `${(100 * now) / end}%` }}
        />
      </div>
    </div>
  );
}

const METRIC_COLUMNS: Record<number, string> = {
  1: 'grid-cols-1',
  3: 'grid-cols-1 @md:grid-cols-3',
  4: 'grid-cols-2 @md:grid-cols-4',
};
const VALUE_TONES = { positive: 'text-success-text', negative: 'text-danger-text' };
const DELTA_TONES = {
  positive: 'bg-success-soft text-success-text',
  negative: 'bg-danger-soft text-danger-text',
  neutral: 'bg-control text-muted',
};

export function Metrics({ props }: ElementProps<'Metrics'>) {
  const items = props.items ?? [];
  return (
    <div className={cn('grid w-full gap-2', METRIC_COLUMNS[items.length] ?? 'grid-cols-2')}>
      {items.map(({ label, value, delta, tone, valueTone, hint }, index) => (
        <div key={index} className="rounded-md border border-line bg-page px-3 py-2.5">
          <div title={label} className="truncate text-[10.5px]/4 font-medium tracking-[0.06em] text-muted uppercase">
            {label}
          </div>
          <div className={cn('mt-0.5 text-[17px]/6 font-semibold tabular-nums', lookUp(VALUE_TONES, valueTone ?? ''))}>
            {value}
          </div>
          {(delta || hint) && (
            <div className="mt-1 flex flex-wrap items-baseline gap-x-1.5 gap-y-0.5 text-2xs">
              {delta && (
                <span
                  className={cn('rounded-sm px-1 font-medium tabular-nums', lookUp(DELTA_TONES, tone ?? 'neutral'))}
                >
                  {delta}
                </span>
              )}
              {hint && <span className="min-w-0 text-faint">{hint}</span>}
            </div>
          )}
        </div>
      ))}
    </div>
  );
}

export function Timeline({ props: { items } }: ElementProps<'Timeline'>) {
  return (
    <ol className="ml-1 flex min-w-0 flex-col gap-2.5 border-l border-line pl-4">
      {(items ?? []).map(({ time, title, detail }, index) => (
        <li key={index} className="relative">
          <span className="absolute top-[5.5px] -left-5 size-[7px] rounded-full bg-accent" />
          <div className="flex flex-wrap items-baseline gap-x-2">
            <span className="min-w-0 text-ui font-medium">{title}</span>
            {time && <span className="text-[10.5px]/4 text-faint tabular-nums">{time}</span>}
          </div>
          {detail && <div className="text-xs text-muted">{detail}</div>}
        </li>
      ))}
    </ol>
  );
}
