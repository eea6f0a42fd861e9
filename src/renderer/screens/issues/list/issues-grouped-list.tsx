import { ChevronDown } from 'lucide-react';
import { type ReactNode, useCallback, useMemo, useState } from 'react';
import { type Issue, type IssueStatus, issueStatusLabel } from '../../../../common/issues';
import { LongList } from '../../../kit/long-list';
import { cn } from '../../../lib/cn';
import { StatusGlyph } from '../frame/issue-marks';
import { IssueRow } from './issue-row';
import { issueInfoToRow, type ListEntry, listEntries } from './issue-rows';

const COLLAPSED_AT_FIRST: IssueStatus[] = ['cancelled'];
const ROW_HEIGHT = 44;
/** Between a group's card and the next heading. */
const GROUP_GAP = 16;
const HEADING_HEIGHT = 36;

function entryHeight(entry: ListEntry): number {
  if (entry.kind === 'group') return HEADING_HEIGHT;
  return ROW_HEIGHT + (entry.isLast ? GROUP_GAP : 0);
}

/** The issues by status. It fills the tab, and `children` scroll with it above the first group. */
export function IssuesGroupedList({ issues, children }: { issues: Issue[] | null; children: ReactNode }) {
  const [collapsed, setCollapsed] = useState(COLLAPSED_AT_FIRST);
  if (!issues?.length && collapsed !== COLLAPSED_AT_FIRST) setCollapsed(COLLAPSED_AT_FIRST);
  const entries = useMemo(() => listEntries(issues ?? [], collapsed), [issues, collapsed]);
  // With another function the list would measure all its rows again.
  const rowKey = useCallback((index: number) => entries[index]!.key, [entries]);

  const draw = (entry: ListEntry) => {
    if (entry.kind === 'issue') {
      return <IssueRow {...issueInfoToRow(entry.issue)} isFirst={entry.isFirst} isLast={entry.isLast} />;
    }
    const { status, count, isOpen } = entry;
    return (
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setCollapsed(isOpen ? [...collapsed, status] : collapsed.filter((held) => held !== status))}
        className="flex h-8 w-full items-center gap-3 rounded-md px-[17px] text-ui text-secondary transition-colors duration-(--time-hover) hover:bg-control/50 hover:text-ink"
      >
        <ChevronDown
          size={13}
          strokeWidth={2}
          aria-hidden
          className={cn('text-faint transition-transform duration-(--time-turn)', !isOpen && '-rotate-90')}
        />
        <StatusGlyph status={status} />
        <span className="font-medium">{issueStatusLabel(status)}</span>{' '}
        <span className="-ml-1 text-faint tabular-nums">{count}</span>
      </button>
    );
  };

  return (
    <LongList
      role="group"
      aria-label="Issues"
      count={entries.length}
      rowHeight={(index) => entryHeight(entries[index]!)}
      rowKey={rowKey}
      header={<div className="flow-root pt-5 @3xl:pt-8">{children}</div>}
      className="absolute inset-0 px-5 pb-4 @3xl:px-[max(32px,50%-488px)]"
    >
      {(index) => draw(entries[index]!)}
    </LongList>
  );
}
