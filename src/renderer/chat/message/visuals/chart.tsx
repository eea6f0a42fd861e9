import { useMemo } from 'react';
import { GENERATIVE_UI_CHART_HEIGHT } from '../../../../common/generative-ui-limits';
import { dynamic } from '../../../kit/dynamic';
import { chartData } from './chart-data';
import type { ElementProps } from './element';

const ChartPlot = dynamic(() => import('./chart-plot').then((module) => module.ChartPlot), { loading: () => null });

/** Everything of a chart but its plot, whose package loads with the first one into a box of its final height. */
export function Chart({ props }: ElementProps<'Chart'>) {
  const { kind, labels, series, title, description, height, showLegend } = props;
  const data = useMemo(() => chartData({ kind, labels: labels ?? [], series: series ?? [] }), [kind, labels, series]);
  if (data.rows.length === 0 || !series?.length) {
    return (
      <div className="w-full rounded-md border border-dashed border-line-strong p-4 text-sm text-muted">
        No data to chart.
      </div>
    );
  }
  return (
    <figure className="w-full min-w-0">
      {(title || description) && (
        <figcaption className="mb-1.5">
          {title && <div className="text-ui font-semibold">{title}</div>}
          {description && <div className="text-2xs text-muted">{description}</div>}
        </figcaption>
      )}
      <div style={{ height: height ?? GENERATIVE_UI_CHART_HEIGHT }}>
        <ChartPlot props={props} data={data} />
      </div>
      {(kind === 'pie' || showLegend) && (
        <ul className="mt-1 flex flex-wrap justify-center gap-x-3 gap-y-0.5 text-2xs text-muted">
          {data.parts.map(({ name, color }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: names may repeat
            <li key={index} className="flex items-center gap-1.5">
              <span className="size-2 shrink-0 rounded-full" style={{ backgroundColor: color }} />
              {name}
            </li>
          ))}
        </ul>
      )}
    </figure>
  );
}
