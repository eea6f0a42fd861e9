import { useEffect } from 'react';
import { scopeOf } from '../../state/scope-of';
import { useListPage } from '../../widgets/page/use-list-page';

/** The workspace and the address of a screen that works on a team's memory. */
export function useMemoryPage(path: string) {
  const page = useListPage(path);
  const { reloadOrgs, selectScope } = page.workspace;
  const askedOrg = page.search.get('org');

  // The person's role may have changed.
  useEffect(() => {
    reloadOrgs().catch((error) => console.error('[memory] workspaces failed', error));
  }, [reloadOrgs]);

  // The sidebar names the workspace whose memory this is.
  useEffect(() => {
    if (askedOrg) selectScope(scopeOf(askedOrg));
  }, [askedOrg, selectScope]);
  return page;
}
