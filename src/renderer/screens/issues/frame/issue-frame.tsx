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
  /** It is a column as high as the view, whose parts may share that height. */
  fills?: boolean;
  children: ReactNode;
}

/** What the pages of one issue share: the breadcrumb, and their tie to the window's workspace. */
export function IssueFrame({ orgId, crumbs, hasUnsentText, className, fills, children }: Props) {
  const router = useRouter();
  useSelectWorkspaceOnce(orgId);
  const selectScope = (scope: WorkspaceScope) => {
    writeSelectedWorkspace(scope);
    if (!hasUnsentText) router.push('/issues');
  };
  return (
    <RecordShell onSelectScope={selectScope} createHref={composeHref(orgId)} fills={fills}>
      <div className={cn(PAGE_COLUMN_CLASS, fills && 'flex min-h-full flex-col', className)}>
        <Breadcrumb crumbs={[{ label: 'Issues', href: '/issues' }, ...crumbs]} />
        {children}
      </div>
    </RecordShell>
  );
}
