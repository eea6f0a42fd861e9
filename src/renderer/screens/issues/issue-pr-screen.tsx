import { ArrowLeft } from 'lucide-react';
import { useParams } from '../../api/tab-nav';
import { ButtonLink } from '../../kit/button-link';
import { LoadError } from '../../kit/load-error';
import { PageLoading } from '../../kit/page-loading';
import { issueHref, pullRequestHref } from '../../navigation/issue-href';
import { useNoticesSeen } from '../../state/notifications';
import { LeftBehind } from '../../widgets/drafts/draft-note';
import { IssueFrame } from './frame/issue-frame';
import { IssueHeader } from './frame/issue-header';
import { issueKey } from './frame/issue-labels';
import { useIssue } from './frame/use-issue';
import { PullRequestPanel } from './pull-request/pull-request-panel';
import { useReviewDraft } from './pull-request/use-review';

const POLL_MS = 10_000;

/** The pull request of an issue, to be reviewed and merged. */
export function IssuePrScreen() {
  const { id = '' } = useParams();
  const { data: issue, loading, error, reload } = useIssue(id, () => POLL_MS);
  const { isUnsent: hasUnsentText } = useReviewDraft(id);
  useNoticesSeen(pullRequestHref(id));
  if (loading) return <PageLoading>Loading pull request…</PageLoading>;
  return (
    <IssueFrame
      orgId={issue?.orgId}
      crumbs={[{ label: issueKey(issue ?? { id }), href: issueHref(id) }, { label: 'PR' }]}
      hasUnsentText={hasUnsentText}
      className="max-w-[1400px]"
      fills
    >
      {issue ? (
        <>
          <IssueHeader issue={issue} caption="Pull request review" branch={issue.branch}>
            <ButtonLink icon={ArrowLeft} href={issueHref(id)}>
              Back to issue
            </ButtonLink>
          </IssueHeader>
          <PullRequestPanel key={id} issueId={id} prUrl={issue.prUrl || null} status={issue.status} onMerged={reload} />
        </>
      ) : (
        <>
          <LoadError message={error} onRetry={reload} />
          <LeftBehind place={`issue:${id}:`} />
        </>
      )}
    </IssueFrame>
  );
}
