import type { GenerativeUiProps } from '../../../../common/generative-ui-catalog';
import { HEX_COLOR } from '../../../../common/generative-ui-limits';

type ChartProps = GenerativeUiProps<'Chart'>;

const CHART_PALETTE = ['accent', 'violet', 'success', 'warning', 'danger', 'orange'];

const chartColor = (index: number) => `var(--color-${CHART_PALETTE[index % CHART_PALETTE.length]})`;

/** Anything else could be a `url()`, which would be fetched. */
const colorOr = (color: unknown, index: number) =>
  typeof color === 'string' && HEX_COLOR.test(color) ? color : chartColor(index);

export interface ChartRow {
  label: string;
  /** By the position of the series, since two may have one name. */
  values: number[];
}

export interface ChartData {
  rows: ChartRow[];
  /** What has a colour of its own: the series, or the slices of a pie. */
  parts: { name: string; color: string }[];
}

export function chartData({ kind, labels, series }: Pick<ChartProps, 'kind' | 'labels' | 'series'>): ChartData {
  const columns = series.map(({ values }) => values.map((value) => Number(value) || 0));
  return {
    rows: labels.map((label, at) => ({ label, values: columns.map((values) => values[at] ?? 0) })),
    parts:
      kind === 'pie'
        ? labels.map((name, index) => ({ name, color: colorOr(series[0]?.color, index) }))
        : series.map(({ name, color }, index) => ({ name, color: colorOr(color, index) })),
  };
}
