import { Clock } from 'lucide-react';
import { memo, useEffect, useRef, useState } from 'react';
import { editOf } from '../../../common/fingerprint';
import { type Issue, issueStatusIsActive } from '../../../common/issues';
import { fetchIssue, updateIssue } from '../../api/issues';
import { useParams } from '../../api/tab-nav';
import { AttachmentList, issueViewerFile } from '../../content/files/attachments';
import { Banner } from '../../kit/banner';
import { LoadError } from '../../kit/load-error';
import { PageLoading } from '../../kit/page-loading';
import { SectionHeader } from '../../kit/section-header';
import { useAction } from '../../lib/use-action';
import { useNoticesSeen } from '../../state/notifications';
import { useOrgs } from '../../state/orgs-store';
import { useRecordForm } from '../../state/record-form';
import { useAwayHere } from '../../state/worker-status';
import { LeftBehind } from '../../widgets/drafts/draft-note';
import { PausedNotice } from '../../widgets/machines/paused-notice';
import { IssueActions } from './detail/issue-actions';
import { IssueActivity } from './detail/issue-activity';
import { IssueDetailSidebar } from './detail/issue-detail-sidebar';
import { IssueMemory } from './detail/issue-memory';
import { IssueText } from './detail/issue-text';
import { IssueWriteup } from './detail/issue-writeup';
import { IssueFrame } from './frame/issue-frame';
import { IssueHeader } from './frame/issue-header';
import { issueKey } from './frame/issue-labels';
import { useIssue } from './frame/use-issue';

const POLL_MS = 3000;
/** While no agent works on it, somebody else may start one, merge the work or mark it done. */
const RESTING_POLL_MS = 10_000;

const pollTime = (issue: Issue | null): number => {
  if (!issue || issueStatusIsActive(issue.status)) return POLL_MS;
  return issue.status === 'done' || issue.status === 'cancelled' ? 0 : RESTING_POLL_MS;
};

const formOf = (issue: Issue | null) => ({ writeupMd: issue?.writeupMd ?? '', isClosed: false });

/** Calls `reload` whenever `value` changes from one that was known. */
function useReloadOnChange(value: unknown, reload: () => unknown): void {
  const last = useRef(value);
  useEffect(() => {
    if (last.current !== undefined && last.current !== value) reload();
    last.current = value;
  }, [value, reload]);
}

/** One issue, followed while an agent works on it. */
export function IssueDetailPage() {
  const { id = '' } = useParams();
  const { data: issue, loading, error: loadError, reload, update } = useIssue(id, pollTime);
  const away = useAwayHere(issue?.machineId);
  useNoticesSeen(`/issues/${id}`);
  const action = useAction(id, 'Action failed');
  const show = (answer: Issue) => update((shown) => ({ ...answer, events: answer.events ?? shown?.events }));
  const draft = useRecordForm({
    place: `issue:${id}:writeup`,
    record: issue,
    canChange: true,
    formOf,
    texts: { writeupMd: true },
    request: ({ writeupMd }, began, now) => updateIssue(id, editOf(now!, { writeupMd }, began)),
    recordIn: (answer: Issue) => answer,
    show,
    load: () => fetchIssue(id),
  });
  const [isEditing, setEditing] = useState<boolean>();
  // Whoever left in the middle of an edit comes back to it.
  const isWriteupOpen = isEditing ?? (draft.isUnsent && !draft.value.isClosed);
  useReloadOnChange(issue?.status, reload);
  useReloadOnChange(isWriteupOpen, reload);
  // Whoever is put out of the team reads on in none of its issues, also where nothing is polled any more.
  useReloadOnChange(useOrgs(), reload);
  // Somebody else may have acted meanwhile.
  useEffect(() => {
    if (action.error) void reload();
  }, [action.error, reload]);
  if (loading) return <PageLoading>Loading issue…</PageLoading>;

  const openWriteup = (isOpen: boolean) => {
    if (draft.isUnsent) draft.change({ isClosed: !isOpen });
    setEditing(isOpen);
  };
  const saveWriteup = async () => {
    await draft.save();
    // What was typed meanwhile keeps the editor open.
    setEditing(undefined);
  };
  // One that was cancelled waits for its writer, and no agent works by it.
  const saveEdits = async () => {
    if (isWriteupOpen && draft.isUnsent) await saveWriteup();
  };

  return (
    <IssueFrame
      orgId={issue?.orgId}
      crumbs={issue ? [{ label: issueKey(issue) }] : []}
      hasUnsentText={isWriteupOpen && draft.isUnsent}
    >
      {issue && (
        <IssueHeader issue={issue} branch={issue.startingRef}>
          <IssueActions
            issue={issue}
            action={action}
            isOvertaken={isWriteupOpen && draft.isOvertaken}
            saveEdits={saveEdits}
            onChanged={show}
          />
        </IssueHeader>
      )}
      <div className="mb-5 flex flex-col gap-2 empty:hidden">
        {loadError && <LoadError message={loadError} onRetry={reload} />}
        {action.error && action.error !== loadError && <Banner tone="danger">{action.error}</Banner>}
        {issue?.absence &&
          (away === 'paused' ? (
            <PausedNotice />
          ) : (
            <Banner tone="neutral" icon={Clock}>
              {issue.absence}
            </Banner>
          ))}
        {issue?.error && <Banner tone="danger">{issue.error}</Banner>}
      </div>
      {!issue && <LeftBehind place={`issue:${id}:`} />}
      {issue && (
        <div className="grid grid-cols-1 items-start gap-x-10 gap-y-6 @4xl:grid-cols-[minmax(0,1fr)_320px]">
          <div className="flex flex-col gap-6">
            <IssueDescription issue={issue} />
            <IssueWriteup
              issue={issue}
              draft={draft}
              isEditing={isWriteupOpen}
              busy={action.pending}
              onOpenChange={openWriteup}
              onSave={() => action.run(saveWriteup)}
            />
            {issue.orgId && <IssueMemory orgId={issue.orgId} issueId={issue.id} repoUrl={issue.repoUrl} />}
            {issue.events && issue.events.length > 0 && <IssueActivity events={issue.events} />}
          </div>
          <IssueDetailSidebar issue={issue} onAgentChange={async (choice) => show(await updateIssue(id, choice))} />
        </div>
      )}
    </IssueFrame>
  );
}

const IssueDescription = memo(function IssueDescription({ issue }: { issue: Issue }) {
  return (
    <section>
      <SectionHeader title="Description" />
      <div className="flex flex-col gap-3">
        {issue.description.trim() ? (
          <IssueText text={issue.description} byAgent={issue.isByAgent} />
        ) : (
          <p className="text-muted">No description</p>
        )}
        <AttachmentList files={issue.attachments.map((file) => issueViewerFile(issue.id, file))} />
      </div>
    </section>
  );
});
