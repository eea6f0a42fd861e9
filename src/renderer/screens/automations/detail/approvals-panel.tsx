/*
 * Lists the tool calls that wait for a decision and sends each answer to the server. The approvals
 * come from the snapshot, while progress is read back from `controls` under a key made of the
 * decision and the approval's id. The panel and its cards look up the same keys, so a click on a
 * card also marks that approval as decided in the surrounding list.
 */
import { Shield } from 'lucide-react';
import type { AutomationApproval } from '../../../../common/automations';
import { decideAutomationApproval } from '../../../api/automations';
import { Button } from '../../../kit/button';
import { DecisionButtons, DecisionList } from '../../../kit/decision-list';
import { EmptyHint } from '../../../kit/empty-hint';
import { Panel } from '../../../kit/panel';
import { SectionHeader } from '../../../kit/section-header';
import { RowIcon, SettingsRow } from '../../../kit/settings/settings-row';
import { formatDateTime } from '../../../widgets/automations/automation-labels';
import { PlainBlock } from '../../../widgets/automations/plain-block';
import { TimeAgo } from '../../../widgets/automations/time-ago';
import { runName } from './run-texts';
import type { PanelProps } from './use-automation';

export function ApprovalsPanel(props: PanelProps) {
  const { approvals } = props.snapshot;
  const { isBusy } = props.controls;
  // An approval counts as decided as soon as either of its two requests is under way, though it is
  // still in the snapshot and so in `waiting` as well.
  const ids = approvals.map(({ id }) => id);
  return (
    <section>
      <SectionHeader
        icon={Shield}
        title="Approvals"
        description="A write that could not be drafted still pauses here. Approving restarts the run with that exact call. Emails and other sends you can review are on Drafts."
      />
      {approvals.length === 0 && <EmptyHint icon={Shield} title="No approvals" />}
      <DecisionList waiting={ids} decided={ids.filter((id) => isBusy(`approve:${id}`) || isBusy(`deny:${id}`))}>
        <div className="flex flex-col gap-3">
          {approvals.map((approval) => (
            <ApprovalCard key={approval.id} approval={approval} {...props} />
          ))}
        </div>
      </DecisionList>
    </section>
  );
}

/**
 * Everybody who sees the panel can read the call and its arguments; the two buttons are there only
 * with `canManage`.
 */
function ApprovalCard({ approval, snapshot, controls }: PanelProps & { approval: AutomationApproval }) {
  const { id, runId, toolName, route, detail, createdAt, expiresAt } = approval;
  // The key has to keep the form `approve:<id>` or `deny:<id>`. The `isBusy` lookups here and in
  // `ApprovalsPanel` spell it out again, and a changed prefix would leave the buttons and the list
  // without their busy state.
  const decide = (decision: 'approve' | 'deny') =>
    controls.act(`${decision}:${id}`, () => decideAutomationApproval(id, decision));
  // Each flag shows progress on its own button and disables the opposite one, so an approval being
  // approved can't be denied at the same time.
  const isApproving = controls.isBusy(`approve:${id}`);
  const isDenying = controls.isBusy(`deny:${id}`);
  return (
    <Panel className="border-warning-line">
      <SettingsRow
        icon={<RowIcon icon={Shield} className="border-warning-line bg-warning-soft text-warning" />}
        title={<span className="font-medium">{toolName}</span>}
        description={
          <>
            {route && <div className="wrap-anywhere">{`Through ${route.connector}, ${route.account}`}</div>}
            <TimeAgo prefix={`${runName(runId)} · `} time={createdAt} />
            {expiresAt && ` · waits until ${formatDateTime(expiresAt)}`}
          </>
        }
        below={<PlainBlock>{detail || 'No arguments recorded.'}</PlainBlock>}
      >
        {snapshot.canManage && (
          <DecisionButtons>
            <Button busy={isDenying} disabled={isApproving} onClick={() => decide('deny')}>
              Deny
            </Button>
            <Button variant="primary" busy={isApproving} disabled={isDenying} onClick={() => decide('approve')}>
              Approve
            </Button>
          </DecisionButtons>
        )}
      </SettingsRow>
    </Panel>
  );
}
