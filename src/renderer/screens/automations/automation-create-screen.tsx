import { Breadcrumb } from '../../kit/breadcrumb';
import { PageHeader } from '../../kit/page-header';
import { automationHref } from '../../navigation/automation-href';
import { useRouter } from '../../navigation/router';
import { NewTeamCard } from '../../widgets/page/create-team-card';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { useListPage } from '../../widgets/page/use-list-page';
import { AutomationCreateForm } from './create/automation-create-form';
import { inScope } from './in-scope';

export function AutomationCreateScreen() {
  const { workspace, shell } = useListPage();
  const router = useRouter();
  const listHref = inScope('/automations', workspace.scope);
  return (
    <DashboardShell {...shell}>
      <div className="mx-auto max-w-[800px] px-5 pt-5 @3xl:px-8">
        <Breadcrumb chevrons crumbs={[{ label: 'Automations', href: listHref }, { label: 'New' }]} />
        <PageHeader title="New automation" />
        <AutomationCreateForm
          // Not by the id: that of the personal workspace may arrive while the person is typing.
          key={workspace.scope}
          scope={workspace.scope}
          orgId={workspace.orgId}
          onCancel={() => router.push(listHref)}
          onCreated={({ automation }) => router.push(automationHref(automation.id))}
        />
      </div>
      <NewTeamCard workspace={workspace} />
    </DashboardShell>
  );
}
