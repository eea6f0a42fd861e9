import { CircleDot, Download, Plus, Settings } from 'lucide-react';
import { useMemo } from 'react';
import { fetchIssue, fetchIssues } from '../../api/issues';
import { Button } from '../../kit/button';
import { ButtonLink } from '../../kit/button-link';
import { EmptyState } from '../../kit/empty-state';
import { LoadError } from '../../kit/load-error';
import { LoadingText } from '../../kit/loading-text';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageHeader } from '../../kit/page-header';
import { Skeleton } from '../../kit/skeleton';
import { useResource } from '../../lib/resource';
import { issueHref } from '../../navigation/issue-href';
import { settingsHref } from '../../navigation/settings-href';
import { LeftForWorkspaces, LeftInList } from '../../widgets/drafts/left-in-list';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { useListPage } from '../../widgets/page/use-list-page';
import { IssueComposeModal } from './compose/issue-compose-modal';
import { IssueImportLinearModal } from './linear-import/issue-import-linear-modal';
import { issuesSummary } from './list/issue-rows';
import { IssuesGroupedList } from './list/issues-grouped-list';

const POLL_MS = 4000;

/** Every issue of the workspace, and the two ways to new ones. */
export function IssuesPage() {
  const { workspace, search, setParams, openCreated } = useListPage();
  const { scope, orgId, activeOrg } = workspace;
  const issues = useResource(scope, (orgId) => fetchIssues({ orgId }), { every: POLL_MS });
  const summary = useMemo(() => issues.data && issuesSummary(issues.data), [issues.data]);

  const compose = () => setParams({ compose: '1', import: null });
  const closeDialog = () => setParams({ compose: null, import: null });

  const onCreated = (issueId: string, createMore: boolean) => {
    void issues.reload();
    if (!createMore) openCreated(issueHref(issueId));
  };

  const isComposing = search.get('compose') === '1';
  const dialog = { orgId, workspaceName: activeOrg?.name ?? 'Personal', onClose: closeDialog };
  return (
    <DashboardShell workspace={workspace}>
      <div className={PAGE_COLUMN_CLASS}>
        <PageHeader
          title="Issues"
          description={issues.loading ? <LoadingText>Loading issues…</LoadingText> : summary}
          actions={
            <>
              <ButtonLink variant="ghost" icon={Settings} href={settingsHref(scope, 'automation')}>
                Workspace settings
              </ButtonLink>
              <Button icon={Download} onClick={() => setParams({ compose: null, import: 'linear' })}>
                Import from Linear
              </Button>
              <Button variant="primary" icon={Plus} onClick={compose}>
                New issue
              </Button>
            </>
          }
        />
        {issues.error && <LoadError className="mb-4" message={issues.error} onRetry={issues.reload} />}
        <LeftInList kind="issue" listed={issues.data} ask={fetchIssue} />
        <LeftForWorkspaces kind="linear" />
        {issues.loading && [1, 2, 3, 4, 5].map((row) => <Skeleton key={row} className="mb-2 h-14" />)}
        {issues.data?.length === 0 && (
          <EmptyState icon={CircleDot} title="No issues" action={<Button onClick={compose}>Create issue</Button>} />
        )}
        {/* After an empty list, or another workspace's, the groups are folded as at first. */}
        {issues.data && issues.data.length > 0 && <IssuesGroupedList key={scope} issues={issues.data} />}
      </div>
      {isComposing && <IssueComposeModal {...dialog} onCreated={onCreated} />}
      {!isComposing && search.get('import') === 'linear' && (
        <IssueImportLinearModal {...dialog} onImported={issues.reload} />
      )}
    </DashboardShell>
  );
}
