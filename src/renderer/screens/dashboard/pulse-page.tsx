import { Activity } from 'lucide-react';
import { fetchOrgMembers } from '../../api/orgs';
import { ButtonLink } from '../../kit/button-link';
import { EmptyState } from '../../kit/empty-state';
import { LoadError } from '../../kit/load-error';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageHeader } from '../../kit/page-header';
import { Skeleton } from '../../kit/skeleton';
import { keeping } from '../../lib/keep-unchanged';
import { useResource } from '../../lib/resource';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { usePageWorkspace } from '../../widgets/page/use-page-workspace';
import { PulseBoard } from './pulse/pulse-board';
import { POLL_MS, useListedRooms } from './use-listed-rooms';

/** Who works on what in the workspace, and who is free. */
export function PulsePage() {
  const workspace = usePageWorkspace();
  const rooms = useListedRooms(workspace.scope);
  const people = useResource(workspace.orgId ?? null, keeping(fetchOrgMembers), { every: POLL_MS });
  const error = rooms.error || people.error;
  const failure = error && (
    <LoadError className="mb-4" message={error} onRetry={() => Promise.all([rooms.reload(), people.reload()])} />
  );
  return (
    <DashboardShell workspace={workspace}>
      <div aria-busy={people.loading} className={PAGE_COLUMN_CLASS}>
        {rooms.data?.length ? (
          <PulseBoard key={workspace.scope} rooms={rooms.data} people={people.data ?? undefined} failure={failure} />
        ) : (
          <>
            <PageHeader title="Pulse" />
            {failure}
            {rooms.loading && <Skeleton className="mb-6 h-24 rounded-lg" />}
            {rooms.loading && <Skeleton className="h-72 rounded-xl" />}
            {rooms.data && !rooms.error && (
              <EmptyState
                icon={Activity}
                title="Nothing on pulse"
                action={<ButtonLink href={workspace.sessionCreateHref}>New session</ButtonLink>}
              />
            )}
          </>
        )}
      </div>
    </DashboardShell>
  );
}
