import { LoadError } from '../../kit/load-error';
import { Skeleton } from '../../kit/skeleton';
import { reloadOrgs, useOrgsError } from '../../state/orgs-store';

/** Stands where a page's work will, until the list of workspaces tells which one is the person's own. */
export function AwaitedWorkspace() {
  const error = useOrgsError();
  if (!error) return <Skeleton className="h-60 rounded-lg" />;
  return <LoadError message={error} onRetry={() => reloadOrgs().catch(() => {})} />;
}
