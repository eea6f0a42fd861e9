/*
 * Shows the drafts of an automation grouped under the run that wrote them. The run ids are
 * gathered from the drafts themselves, so a run without drafts gets no heading. Each group
 * receives actions bound to its own run, and changes go back through `controls.showDraft`.
 */
import { Mail } from 'lucide-react';
import { ActionDraftList } from '../../../chat/message/drafts/action-draft-list';
import { EmptyHint } from '../../../kit/empty-hint';
import { SectionHeader } from '../../../kit/section-header';
import { runDraftActions } from '../run/run-drafts';
import { runName } from './run-texts';
import type { PanelProps } from './use-automation';

export function DraftsPanel({ snapshot: { automation, drafts, canManage }, controls }: PanelProps) {
  // A Set keeps the order of first appearance: drafts of runs b, a, b give the groups b, a.
  const runIds = [...new Set(drafts.map(({ runId }) => runId))];
  return (
    <section>
      <SectionHeader
        icon={Mail}
        title="Drafts"
        description="Ask first saves emails and other writes here instead of sending them. Review, edit, then send or discard. Automatic runs send on their own."
      />
      {runIds.length === 0 && <EmptyHint icon={Mail} title="No drafts" />}
      <div className="flex flex-col gap-5">
        {runIds.map((runId) => (
          <div key={runId}>
            <h3 className="mb-2 text-sm font-medium text-muted">{runName(runId)}</h3>
            <ActionDraftList
              drafts={drafts.filter((draft) => draft.runId === runId)}
              place={`automation:${automation.id}`}
              canSend={canManage}
              actions={runDraftActions(runId)}
              onChange={controls.showDraft}
            />
          </div>
        ))}
      </div>
    </section>
  );
}
