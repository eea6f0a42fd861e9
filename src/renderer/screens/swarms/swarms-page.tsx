/*
 * Shows the swarms of one workspace and mounts the dialog that creates another. A polled resource
 * feeds the header summary, the placeholders, the error, the empty state and the list, so they are
 * all read from the same result. Whether the dialog is open is kept in the page parameters instead
 * of component state: the buttons write the parameter and the render reads it back. A created
 * swarm leaves through openCreated with its own address.
 */
import { Network, Plus } from 'lucide-react';
import type { Swarm } from '../../../common/swarms';
import { fetchSwarm, fetchSwarms } from '../../api/swarms';
import { Button } from '../../kit/button';
import { EmptyState } from '../../kit/empty-state';
import { LoadError } from '../../kit/load-error';
import { LoadingText } from '../../kit/loading-text';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageHeader } from '../../kit/page-header';
import { Skeleton } from '../../kit/skeleton';
import { keeping } from '../../lib/keep-unchanged';
import { useResource } from '../../lib/resource';
import { LeftInList } from '../../widgets/drafts/left-in-list';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { useListPage } from '../../widgets/page/use-list-page';
import { SwarmComposeModal } from './compose/swarm-compose-modal';
import { isLive, swarmsSummary } from './list/swarm-groups';
import { SwarmList } from './list/swarm-list';
import { useTimeTicks } from './model/relative-time';
import { swarmHref } from './model/swarm-formats';

/**
 * One live swarm is enough for the 5 second pace. An empty list, a list with no live swarm, or
 * null before the first load all give 20 seconds, since the optional call then yields false or
 * undefined.
 */
const pollInterval = (swarms: Swarm[] | null) => (swarms?.some(isLive) ? 5000 : 20_000);

/** Every swarm of the workspace, and the way to a new one. */
export function SwarmsPage() {
  const { workspace, search, setParams, openCreated } = useListPage();
  const swarms = useResource(
    workspace.scope,
    keeping((orgId) => fetchSwarms({ orgId })),
    { every: pollInterval },
  );
  useTimeTicks();

  // The value '1' must match the check that mounts the dialog, because any other value leaves it
  // closed. Null is what closeDialog writes to end that match.
  const compose = () => setParams({ compose: '1' });
  const closeDialog = () => setParams({ compose: null });

  // Error and data are tested separately, so a failure can stand above a list that is still held.
  // The empty state needs a loaded list of length 0 and therefore doesn't appear while data is
  // null.
  return (
    <DashboardShell workspace={workspace}>
      <div className={PAGE_COLUMN_CLASS}>
        <PageHeader
          title="Swarms"
          description={
            swarms.loading ? <LoadingText>Loading swarms…</LoadingText> : swarms.data && swarmsSummary(swarms.data)
          }
          actions={
            <Button variant="primary" icon={Plus} onClick={compose}>
              New swarm
            </Button>
          }
        />
        {swarms.error && <LoadError className="mb-4" message={swarms.error} onRetry={swarms.reload} />}
        <LeftInList kind="swarm" listed={swarms.data} ask={fetchSwarm} />
        {swarms.loading && [1, 2, 3].map((row) => <Skeleton key={row} className="mb-2 h-16" />)}
        {swarms.data?.length === 0 && (
          <EmptyState icon={Network} title="No swarms" action={<Button onClick={compose}>Launch a swarm</Button>} />
        )}
        {swarms.data && <SwarmList swarms={swarms.data} />}
      </div>
      {search.get('compose') === '1' && (
        <SwarmComposeModal
          orgId={workspace.orgId}
          workspaceName={workspace.activeOrg?.name ?? 'Personal'}
          onClose={closeDialog}
          onCreated={(id) => openCreated(swarmHref(id))}
        />
      )}
    </DashboardShell>
  );
}
