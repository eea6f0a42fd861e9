/*
 * Lists swarms as linked rows under group headings with their counts. GroupedRows gets the group
 * order and the grouping function from swarm-groups, and calls back for each heading and each row.
 * It also tells a row its place, from which the row's card styling for the first and last position
 * follows. Rows are memoized, and their relative times update on their own.
 */
import { Users } from 'lucide-react';
import { memo } from 'react';
import type { Swarm } from '../../../../common/swarms';
import { cardRowClass, LIST_ROW_CLASS } from '../../../kit/card-row';
import { type CardPlace, GroupedRows } from '../../../kit/grouped-rows';
import { Label } from '../../../kit/label';
import { cn } from '../../../lib/cn';
import { counted } from '../../../lib/counted';
import { Link } from '../../../navigation/router';
import { RelativeTime } from '../model/relative-time';
import { swarmHref } from '../model/swarm-formats';
import { BudgetMeter, ModelChip, StatusPill } from '../model/swarm-marks';
import { SWARM_GROUPS, swarmGroupOf } from './swarm-groups';

/**
 * Defined outside the component, so its identity stays the same between renders.
 */
const idOf = ({ id }: Swarm) => id;

/** The swarms by what they need. */
export const SwarmList = ({ swarms }: { swarms: Swarm[] }) => (
  <div className="-mt-5">
    <GroupedRows
      items={swarms}
      idOf={idOf}
      groups={SWARM_GROUPS}
      groupOf={swarmGroupOf}
      heading={(group, count) => (
        <h2 className="px-4 pt-6 pb-2">
          <Label>
            {group} <span className="ml-1 text-faint tabular-nums">{count}</span>
          </Label>
        </h2>
      )}
    >
      {(swarm, place) => <SwarmRow swarm={swarm} {...place} />}
    </GroupedRows>
  </div>
);

/**
 * Skips rendering while its props are equal. That works because the place is spread into isFirst
 * and isLast, which compare by value, where a fresh place object would differ each time. It relies
 * on an unchanged swarm keeping its object identity. RelativeTime subscribes to the ticks itself,
 * so "5m ago" moves on even in a row that is skipped.
 */
const SwarmRow = memo(function SwarmRow({ swarm, isFirst, isLast }: { swarm: Swarm } & CardPlace) {
  return (
    <div className={cardRowClass(isFirst, isLast)}>
      <Link
        href={swarmHref(swarm.id)}
        className={cn(
          LIST_ROW_CLASS,
          'gap-x-6 @max-3xl:h-auto @max-3xl:flex-col @max-3xl:items-stretch @max-3xl:gap-y-2 @max-3xl:py-2.5',
        )}
      >
        <div className="min-w-0 flex-1">
          <div className="flex items-center gap-2">
            <StatusPill status={swarm.status} />
            <span dir="auto" className="truncate font-medium text-ink">
              {swarm.title}
            </span>
            <ModelChip modelId={swarm.modelId} backend={swarm.backend} className="shrink-0 @max-3xl:max-w-32" />
          </div>
          <p dir="auto" className="truncate text-sm text-muted">
            {swarm.goal}
          </p>
        </div>
        <div className="flex items-center gap-4 text-sm text-muted tabular-nums">
          <span title="Agents running / total" className="flex min-w-11 items-center gap-1">
            <Users size={14} />
            {swarm.runningAgents ?? 0}/{swarm.totalAgents ?? 0}
          </span>
          <span title="Cycles" className="min-w-16">
            {counted(swarm.cyclesDone, 'cycle')}
          </span>
          <BudgetMeter compact spent={swarm.spentUsd} budget={swarm.budgetUsd} />
          <RelativeTime time={swarm.updatedAt} className="ml-auto min-w-14 text-right text-xs text-faint" />
        </div>
      </Link>
    </div>
  );
});
