import { useMemo } from 'react';
import { type Issue, type IssueStatus, issueStatusLabel } from '../../../../common/issues';
import { listRowHeight } from '../../../kit/card-row';
import { FOLD_HEADING_HEIGHT, FoldHeading } from '../../../kit/fold-heading';
import { PageRows } from '../../../kit/page-rows';
import { useChoice } from '../../../lib/use-choice';
import { StatusGlyph } from '../frame/issue-marks';
import { IssueRow } from './issue-row';
import { issueInfoToRow, type ListEntry, listEntries } from './issue-rows';

const COLLAPSED_AT_FIRST: IssueStatus[] = ['cancelled'];

const keyOf = ({ key }: ListEntry) => key;
const heightOf = (entry: ListEntry) => (entry.kind === 'group' ? FOLD_HEADING_HEIGHT : listRowHeight(entry.isFirst));

/** The issues by status. */
export function IssuesGroupedList({ issues }: { issues: Issue[] }) {
  const [collapsed, setCollapsed] = useChoice('collapsed', COLLAPSED_AT_FIRST);
  const entries = useMemo(() => listEntries(issues, collapsed), [issues, collapsed]);

  const draw = (entry: ListEntry) => {
    if (entry.kind === 'issue') {
      return <IssueRow {...issueInfoToRow(entry.issue)} isFirst={entry.isFirst} isLast={entry.isLast} />;
    }
    const { status, count, isOpen } = entry;
    return (
      <FoldHeading
        label={issueStatusLabel(status)}
        count={count}
        glyph={<StatusGlyph status={status} />}
        // Past the bars of the priority.
        glyphClassName="ml-6.75"
        isOpen={isOpen}
        onToggle={() => setCollapsed(isOpen ? [...collapsed, status] : collapsed.filter((held) => held !== status))}
      />
    );
  };

  return (
    <section aria-label="Issues" className="-mt-4">
      <PageRows rows={entries} rowKey={keyOf} rowHeight={listRowHeight(false)} exactHeight={heightOf} drawnAtOnce={12}>
        {draw}
      </PageRows>
    </section>
  );
}
