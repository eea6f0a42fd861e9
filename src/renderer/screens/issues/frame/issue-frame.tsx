import type { ReactNode } from 'react';
import { type WorkspaceScope, writeSelectedWorkspace } from '../../../api/workspace-scope';
import { Breadcrumb, type Crumb } from '../../../kit/breadcrumb';
import { PAGE_COLUMN_CLASS } from '../../../kit/page-column';
import { cn } from '../../../lib/cn';
import { composeHref } from '../../../navigation/compose-href';
import { useRouter } from '../../../navigation/router';
import { useSelectWorkspaceOnce } from '../../../state/use-select-workspace-once';
import { RecordShell } from '../../../widgets/page/dashboard-shell';

interface Props {
  /** The issue's team, once it is known. */
  orgId?: string;
  /** What follows "Issues" in the breadcrumb. */
  crumbs: Crumb[];
  /** The page stays when another workspace is chosen. */
  hasUnsentText: boolean;
  className?: string;
  children: ReactNode;
}

/** What the pages of one issue share: the breadcrumb, and their tie to the window's workspace. */
export function IssueFrame({ orgId, crumbs, hasUnsentText, className, children }: Props) {
  const router = useRouter();
  useSelectWorkspaceOnce(orgId);
  const selectScope = (scope: WorkspaceScope) => {
    writeSelectedWorkspace(scope);
    if (!hasUnsentText) router.push('/issues');
  };
  return (
    <RecordShell onSelectScope={selectScope} createHref={composeHref(orgId)}>
      <div className={cn(PAGE_COLUMN_CLASS, className)}>
        <Breadcrumb crumbs={[{ label: 'Issues', href: '/issues' }, ...crumbs]} />
        {children}
      </div>
    </RecordShell>
  );
}
