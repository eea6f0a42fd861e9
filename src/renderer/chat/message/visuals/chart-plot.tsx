// biome-ignore-all lint/suspicious/noArrayIndexKey: series are told apart by their position, since names may repeat
import { useMemo } from 'react';
import {
  Area,
  AreaChart,
  Bar,
  BarChart,
  CartesianGrid,
  Line,
  LineChart,
  Pie,
  PieChart,
  ResponsiveContainer,
  Tooltip,
  XAxis,
  YAxis,
} from 'recharts';
import type { GenerativeUiProps } from '../../../../common/generative-ui-catalog';
import type { ChartData, ChartRow } from './chart-data';

interface Props {
  props: GenerativeUiProps<'Chart'>;
  data: ChartData;
}

const LINE = 'var(--color-line)';
const TICK = { fontSize: 10.5, fill: 'var(--color-muted)' };
const MARGIN = { top: 8, right: 8, bottom: 0, left: 0 };
const TOOLTIP = {
  isAnimationActive: false,
  separator: ': ',
  itemSorter: () => 0,
  contentStyle: {
    padding: '6px 10px',
    border: `1px solid ${LINE}`,
    borderRadius: 'var(--radius-md)',
    background: 'var(--color-raised)',
    boxShadow: 'var(--shadow-pop)',
    fontSize: 11.5,
  },
  labelStyle: { fontWeight: 500 },
  itemStyle: { padding: 0, color: 'var(--color-secondary)' },
};

const formatter =
  ({ valuePrefix, valueSuffix }: Props['props']) =>
  (value: unknown) =>
    `${valuePrefix ?? ''}${value}${valueSuffix ?? ''}`;

export function ChartPlot(plot: Props) {
  return (
    // The plot takes the focus for its arrow keys; a click on it needs no ring.
    <ResponsiveContainer className="[&_:focus:not(:focus-visible)]:outline-none">
      {plot.props.kind === 'pie' ? <Ring {...plot} /> : <OverLabels {...plot} />}
    </ResponsiveContainer>
  );
}

function Ring({ props, data }: Props) {
  const slices = useMemo(
    () =>
      data.rows.map(({ label, values }, index) => ({ name: label, value: values[0], fill: data.parts[index]!.color })),
    [data],
  );
  return (
    <PieChart>
      <Tooltip {...TOOLTIP} formatter={formatter(props)} />
      <Pie
        data={slices}
        dataKey="value"
        innerRadius="52%"
        outerRadius="80%"
        paddingAngle={2}
        stroke="var(--color-surface)"
        isAnimationActive={false}
      />
    </PieChart>
  );
}

function OverLabels({ props, data }: Props) {
  const { kind, stacked, showGrid } = props;
  const format = formatter(props);
  const Plot = kind === 'line' ? LineChart : kind === 'area' ? AreaChart : BarChart;
  const stackId = stacked ? 'stack' : undefined;
  return (
    <Plot data={data.rows} margin={MARGIN} stackOffset="sign">
      {showGrid !== false && <CartesianGrid vertical={false} stroke={LINE} strokeDasharray="3 3" />}
      <XAxis
        dataKey="label"
        tick={TICK}
        tickLine={false}
        axisLine={{ stroke: LINE }}
        interval="preserveStartEnd"
        height="auto"
      />
      {/* As wide as its longest tick, so that none is cut off. */}
      <YAxis width="auto" tick={TICK} tickLine={false} axisLine={false} tickFormatter={format} />
      <Tooltip
        {...TOOLTIP}
        formatter={format}
        cursor={{ fill: 'var(--color-control)', stroke: LINE, fillOpacity: 0.6 }}
      />
      {data.parts.map(({ name, color }, index) => {
        const series = { name, dataKey: (row: ChartRow) => row.values[index], isAnimationActive: false };
        const curve = { ...series, type: 'monotone', stroke: color, strokeWidth: 1.75, activeDot: { r: 3 } } as const;
        if (kind === 'line') return <Line key={index} {...curve} dot={false} />;
        if (kind === 'area') return <Area key={index} {...curve} fill={color} fillOpacity={0.14} stackId={stackId} />;
        // Of a stack only the top is rounded.
        const radius = stacked && index < data.parts.length - 1 ? 0 : 4;
        return (
          <Bar key={index} {...series} fill={color} maxBarSize={40} radius={[radius, radius, 0, 0]} stackId={stackId} />
        );
      })}
    </Plot>
  );
}
