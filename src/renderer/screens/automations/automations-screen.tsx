import { Plus, RefreshCw, Zap } from 'lucide-react';
import { useEffect, useMemo } from 'react';
import type { AutomationListItem } from '../../../common/automations';
import { fetchAutomation, fetchAutomations } from '../../api/automations';
import { ButtonLink } from '../../kit/button-link';
import { EmptyState } from '../../kit/empty-state';
import { GroupedRows } from '../../kit/grouped-rows';
import { IconButton } from '../../kit/icon-button';
import { LoadError } from '../../kit/load-error';
import { LoadingText } from '../../kit/loading-text';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageHeader } from '../../kit/page-header';
import { Skeleton } from '../../kit/skeleton';
import { useResource } from '../../lib/resource';
import { useAction } from '../../lib/use-action';
import { useRouter } from '../../navigation/router';
import { GroupHeading } from '../../widgets/automations/group-heading';
import { LeftInList } from '../../widgets/drafts/left-in-list';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { useListPage } from '../../widgets/page/use-list-page';
import { inScope } from './in-scope';
import { AUTOMATION_GROUPS, automationGroupOf, automationsSummary, hasLiveRun } from './list/automation-groups';
import { AutomationRow } from './list/automation-row';

const pollTime = (items: AutomationListItem[] | null) => (items?.some(hasLiveRun) ? 4000 : 12_000);

const idOf = ({ automation }: AutomationListItem) => automation.id;

/** The workspace's automations, by what they need from people. */
export function AutomationsScreen() {
  const { workspace, search } = useListPage();
  const router = useRouter();
  const { data, error, loading, reload } = useResource(workspace.scope, fetchAutomations, { every: pollTime });
  const listed = useMemo(() => data?.map(({ automation }) => automation) ?? null, [data]);
  const refresh = useAction(workspace.scope);

  const createHref = inScope('/automations/new', workspace.scope);
  const isComposing = search.get('compose') === '1';
  useEffect(() => {
    if (isComposing) router.replace(createHref);
  }, [isComposing, router, createHref]);

  return (
    <DashboardShell workspace={workspace}>
      <div className={PAGE_COLUMN_CLASS}>
        <PageHeader
          title="Automations"
          description={loading ? <LoadingText>Loading automations…</LoadingText> : data && automationsSummary(data)}
          actions={
            <>
              <IconButton
                icon={RefreshCw}
                label="Refresh automations"
                tooltip="Refresh"
                disabled={refresh.pending}
                className="disabled:*:animate-spin"
                onClick={() => refresh.run(reload)}
              />
              <ButtonLink variant="primary" icon={Plus} href={createHref}>
                New automation
              </ButtonLink>
            </>
          }
        />
        {error && <LoadError className="mb-4" message={error} onRetry={reload} />}
        <LeftInList kind="automation" listed={listed} ask={fetchAutomation} isMarkdown={(rest) => rest === ''} />
        {loading && [1, 2, 3].map((row) => <Skeleton key={row} className="mb-2 h-14" />)}
        {data?.length === 0 && (
          <EmptyState
            icon={Zap}
            title="No automations"
            action={<ButtonLink href={createHref}>Create automation</ButtonLink>}
          />
        )}
        <GroupedRows
          items={data ?? []}
          idOf={idOf}
          groups={AUTOMATION_GROUPS}
          groupOf={automationGroupOf}
          heading={(group, count) => <GroupHeading label={group} count={count} />}
        >
          {(item, place) => <AutomationRow item={item} {...place} />}
        </GroupedRows>
      </div>
    </DashboardShell>
  );
}
