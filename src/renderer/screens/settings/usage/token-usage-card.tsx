import type { TokenUsageReport } from '../../../../common/api/keys';
import { fetchTokenUsage } from '../../../api/keys';
import { SettingsBlock, SettingsCard } from '../../../kit/settings/settings-card';
import { cn } from '../../../lib/cn';
import { formatTokenCount } from '../../../lib/format-token-count';
import { useResource } from '../../../lib/resource';
import { CardLoading } from '../card-loading';
import { costLabel, surfaceLabel } from './usage-labels';
import { UsageTile } from './usage-tile';

type ModelUsage = TokenUsageReport['byModel'][number];

const COLUMNS: { head: string; cell: (row: ModelUsage) => string | number; isFigure?: true }[] = [
  { head: 'Model', cell: (row) => row.modelId },
  { head: 'Backend', cell: (row) => row.backend },
  { head: 'Where', cell: (row) => surfaceLabel(row.surface) },
  { head: 'In', cell: (row) => formatTokenCount(row.inputTokens), isFigure: true },
  { head: 'Out', cell: (row) => formatTokenCount(row.outputTokens), isFigure: true },
  { head: 'Turns', cell: (row) => row.turns, isFigure: true },
  { head: 'Cost', cell: (row) => costLabel(row.costCents), isFigure: true },
];

const CELL = 'px-2 whitespace-nowrap first:pl-4 last:pr-4';

export function TokenUsageCard({ orgId = 'personal' }: { orgId?: string }) {
  const report = useResource(orgId, (id) => fetchTokenUsage(id));
  return (
    <SettingsCard
      title="Token usage"
      description="Tokens this workspace used in the last 30 days, by model. Cost is shown only when the backend reported it."
    >
      {report.data ? <Report {...report.data} /> : <CardLoading resource={report} height="h-54" />}
    </SettingsCard>
  );
}

function Report({ totals, byModel = [] }: TokenUsageReport) {
  return (
    <>
      <SettingsBlock className="grid grid-cols-3 gap-2">
        <UsageTile label="Input" value={formatTokenCount(totals.inputTokens)} />
        <UsageTile label="Output" value={formatTokenCount(totals.outputTokens)} />
        <UsageTile label="Turns" title="Replies that were stopped aren’t counted." value={totals.turns}>
          <span className="text-xs text-muted tabular-nums">{costLabel(totals.costCents)}</span>
        </UsageTile>
      </SettingsBlock>
      {byModel.length === 0 ? (
        <SettingsBlock className="text-sm text-muted">
          No model turns recorded yet. Usage appears after an agent finishes a reply.
        </SettingsBlock>
      ) : (
        <div className="overflow-x-auto">
          <table className="w-full text-left text-ui text-secondary">
            <thead>
              <tr className="h-8 text-xs text-muted">
                {COLUMNS.map(({ head, isFigure }) => (
                  <th key={head} className={cn(CELL, 'font-normal', isFigure && 'text-right')}>
                    {head}
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {byModel.map((row) => (
                <tr key={`${row.modelId} ${row.backend} ${row.surface}`} className="h-9 border-t border-line">
                  {COLUMNS.map(({ head, cell, isFigure }) => (
                    <td key={head} className={cn(CELL, 'first:text-ink', isFigure && 'text-right tabular-nums')}>
                      {cell(row)}
                    </td>
                  ))}
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      )}
    </>
  );
}
