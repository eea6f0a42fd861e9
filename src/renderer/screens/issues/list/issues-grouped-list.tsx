import { type Issue, type IssueStatus, issueStatusLabel } from '../../../../common/issues';
import { FOLD_HEADING_HEIGHT, FoldHeading } from '../../../kit/fold-heading';
import { GroupedRows } from '../../../kit/grouped-rows';
import { StatusGlyph } from '../frame/issue-marks';
import { IssueRow } from './issue-row';
import { GROUP_ORDER, issueInfoToRow } from './issue-rows';

const FOLDED_AT_FIRST: IssueStatus[] = ['cancelled'];

const idOf = ({ id }: Issue) => id;
const statusOf = ({ status }: Issue) => status;

/** The issues by status. */
export const IssuesGroupedList = ({ issues }: { issues: Issue[] }) => (
  <section aria-label="Issues" className="-mt-4">
    <GroupedRows
      items={issues}
      idOf={idOf}
      groups={GROUP_ORDER}
      groupOf={statusOf}
      foldedAtFirst={FOLDED_AT_FIRST}
      heading={(status, count, fold) => (
        <FoldHeading
          {...fold}
          label={issueStatusLabel(status)}
          count={count}
          glyph={<StatusGlyph status={status} />}
          // Past the bars of the priority.
          glyphClassName="ml-6.75"
        />
      )}
      headingHeight={FOLD_HEADING_HEIGHT}
      drawnAtOnce={12}
    >
      {(issue, place) => <IssueRow {...issueInfoToRow(issue)} {...place} />}
    </GroupedRows>
  </section>
);
