import { CircleDot, Download, Plus, Settings } from 'lucide-react';
import { useEffect, useMemo } from 'react';
import { fetchIssues } from '../../api/issues';
import { query } from '../../api/request';
import { useSearchParams } from '../../api/tab-nav';
import { Button } from '../../kit/button';
import { ButtonLink } from '../../kit/button-link';
import { EmptyState } from '../../kit/empty-state';
import { LoadError } from '../../kit/load-error';
import { PageHeader } from '../../kit/page-header';
import { Skeleton } from '../../kit/skeleton';
import { useAnswersFor, useResource } from '../../lib/resource';
import { issueHref } from '../../navigation/issue-href';
import { useReadSearch, useRouter } from '../../navigation/router';
import { useWorkspaceScope } from '../../state/use-workspace-scope';
import { settingsHref } from '../../state/workspace-labels';
import { NewTeamCard } from '../../widgets/page/create-team-card';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { IssueComposeModal } from './compose/issue-compose-modal';
import { IssueImportLinearModal } from './linear-import/issue-import-linear-modal';
import { issuesSummary } from './list/issue-rows';
import { IssuesGroupedList } from './list/issues-grouped-list';

const POLL_MS = 4000;

/** Every issue of the workspace, and the two ways to new ones. */
export function IssuesPage() {
  const search = useSearchParams();
  const readSearch = useReadSearch();
  const router = useRouter();
  const org = search.get('org') ?? undefined;
  const workspace = useWorkspaceScope(org);
  const { scope, orgId, activeOrg, reloadOrgs } = workspace;
  // A team that the address names and the person isn't in gives way once a fresh list lacks it.
  useEffect(() => {
    if (org) reloadOrgs().catch((error) => console.error('[issues] workspaces not loaded', error));
  }, [org, reloadOrgs]);
  const issues = useResource(scope, (orgId) => fetchIssues({ orgId }), { every: POLL_MS });
  const summary = useMemo(() => issues.data && issuesSummary(issues.data), [issues.data]);
  const answersFor = useAnswersFor(scope);

  /** Changes these parameters of the address in place and keeps the others; null takes one out. */
  const setParams = (params: Record<string, string | null>) =>
    router.replace(`/issues${query({ ...Object.fromEntries(readSearch()), ...params })}`);
  const compose = () => setParams({ compose: '1', import: null });
  const closeDialog = () => setParams({ compose: null, import: null });

  const selectScope = (next: string) => {
    workspace.selectScope(next);
    // A reload would go back to the workspace that the address names.
    if (readSearch().has('org')) setParams({ org: null });
  };
  // The composer reports also after it was closed: by then the tab may show another screen.
  const onCreated = (issueId: string, createMore: boolean) =>
    answersFor(
      async () => void issues.reload(),
      () => {
        if (createMore) return;
        closeDialog();
        router.push(issueHref(issueId));
      },
    );

  const isComposing = search.get('compose') === '1';
  const dialog = { orgId, workspaceName: activeOrg?.name ?? 'Personal', onClose: closeDialog };
  return (
    <DashboardShell
      onSelectScope={selectScope}
      onNewTeam={() => workspace.setCreatingOrg((creating) => !creating)}
      createHref={workspace.sessionCreateHref}
    >
      <IssuesGroupedList issues={issues.data}>
        <PageHeader
          title="Issues"
          description={issues.loading ? 'Loading issues…' : summary}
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
        {issues.error && (
          <div className="mb-4">
            <LoadError message={issues.error} onRetry={issues.reload} />
          </div>
        )}
        {issues.loading && [1, 2, 3, 4, 5].map((row) => <Skeleton key={row} className="mb-2 h-11" />)}
        {issues.data?.length === 0 && (
          <EmptyState icon={CircleDot} title="No issues" action={<Button onClick={compose}>Create issue</Button>} />
        )}
      </IssuesGroupedList>
      {isComposing && <IssueComposeModal {...dialog} onCreated={onCreated} />}
      {!isComposing && search.get('import') === 'linear' && (
        <IssueImportLinearModal {...dialog} onImported={issues.reload} />
      )}
      <NewTeamCard workspace={workspace} />
    </DashboardShell>
  );
}
