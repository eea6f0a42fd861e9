import { ChevronRight } from 'lucide-react';
import { memo } from 'react';
import type { AutomationListItem, AutomationRun } from '../../../../common/automations';
import { cardRowClass, LIST_ROW_CLASS } from '../../../kit/card-row';
import type { CardPlace } from '../../../kit/grouped-rows';
import { cn } from '../../../lib/cn';
import { automationHref } from '../../../navigation/automation-href';
import { Link } from '../../../navigation/router';
import {
  EnabledBadge,
  ModeBadge,
  RunStatusPill,
  TriggerFailurePill,
  TriggerIcon,
} from '../../../widgets/automations/automation-badges';
import { triggerTitle } from '../../../widgets/automations/automation-labels';
import { TimeAgo } from '../../../widgets/automations/time-ago';
import { AgentBadge } from '../../../widgets/machines/agent-badge';
import { pendingOf } from './automation-groups';

interface Props extends CardPlace {
  item: AutomationListItem;
}

/** The rows of a group make up its card: the first and the last have its corners. */
export const AutomationRow = memo(function AutomationRow({ item, isFirst, isLast }: Props) {
  const { id, name, enabled, mode, executorBackend, executorModelId, lastRunAt } = item.automation;
  const failing = item.triggers.find(({ failure }) => failure);
  return (
    <div className={cn(cardRowClass(isFirst, isLast), isLast && 'mb-6')}>
      <Link href={automationHref(id)} className={LIST_ROW_CLASS}>
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-2">
            <EnabledBadge enabled={enabled} pending={pendingOf(item)} />
            <span dir="auto" className="truncate font-medium text-ink">
              {name}
            </span>
            <ModeBadge mode={mode} />
            {failing && <TriggerFailurePill trigger={failing} />}
            <AgentBadge
              backend={executorBackend}
              modelId={executorModelId}
              className="max-w-52 shrink-0 @max-2xl:hidden"
            />
          </span>
          <span className="mt-1 flex h-5 items-center gap-1.5 text-sm text-muted">
            <Triggers {...item} />
            {item.runs[0] && <LatestRun run={item.runs[0]} />}
          </span>
        </span>
        <span className="shrink-0 text-xs text-faint tabular-nums">
          {lastRunAt ? <TimeAgo prefix="Last run " time={lastRunAt} /> : 'Never run'}
        </span>
        <ChevronRight size={14} strokeWidth={2} className="shrink-0 text-faint" />
      </Link>
    </div>
  );
});

function Triggers({ automation, triggers }: Pick<AutomationListItem, 'automation' | 'triggers'>) {
  const on = triggers.filter(({ enabled }) => enabled);
  const primary = on.find(({ kind }) => kind === 'schedule') ?? on.find(({ kind }) => kind !== 'manual') ?? on[0];
  if (!primary) return <span className="mr-1.5">{triggers.length > 0 ? 'Switched off' : 'No triggers'}</span>;
  const isOver = automation.enabled && primary.kind === 'schedule' && !primary.nextRunAt;
  const title = triggerTitle(primary) + (isOver ? ' · ended' : '');
  return (
    <>
      <TriggerIcon kind={primary.kind} />
      <span className="mr-1.5 truncate">{on.length > 1 ? `${on.length} triggers` : title}</span>
    </>
  );
}

function LatestRun({ run: { status, createdAt, startedAt, finishedAt } }: { run: AutomationRun }) {
  const ended = status === 'completed' ? 'Ran ' : '';
  return (
    <>
      <RunStatusPill status={status} />
      <span className="text-faint">
        <TimeAgo prefix={finishedAt ? ended : 'started '} time={finishedAt ?? startedAt ?? createdAt} />
      </span>
    </>
  );
}
