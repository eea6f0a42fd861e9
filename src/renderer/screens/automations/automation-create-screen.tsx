import { Breadcrumb } from '../../kit/breadcrumb';
import { NARROW_CLASS, PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageHeader } from '../../kit/page-header';
import { cn } from '../../lib/cn';
import { automationHref } from '../../navigation/automation-href';
import { useRouter } from '../../navigation/router';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { useListPage } from '../../widgets/page/use-list-page';
import { AutomationCreateForm } from './create/automation-create-form';
import { inScope } from './in-scope';

export function AutomationCreateScreen() {
  const { workspace } = useListPage();
  const router = useRouter();
  const listHref = inScope('/automations', workspace.scope);
  return (
    <DashboardShell workspace={workspace}>
      {/* The form's last line stands at the window's edge. */}
      <div className={cn(PAGE_COLUMN_CLASS, 'pb-0 @3xl:pb-0')}>
        <Breadcrumb chevrons crumbs={[{ label: 'Automations', href: listHref }, { label: 'New' }]} />
        <PageHeader title="New automation" />
        <div className={NARROW_CLASS}>
          <AutomationCreateForm
            // Not by the id: that of the personal workspace may arrive while the person is typing.
            key={workspace.scope}
            scope={workspace.scope}
            orgId={workspace.orgId}
            onCancel={() => router.push(listHref)}
            onCreated={({ automation }) => router.push(automationHref(automation.id))}
          />
        </div>
      </div>
    </DashboardShell>
  );
}
