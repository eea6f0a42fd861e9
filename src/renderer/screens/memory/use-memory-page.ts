import { useEffect } from 'react';
import { useListPage } from '../../widgets/page/use-list-page';

/**
 * The workspace and the address of a screen that works on a team's memory. `openId` is the conversation or memory of
 * that workspace which the address names in `parameter`.
 */
export function useMemoryPage(parameter: 'thread' | 'memory') {
  const page = useListPage(parameter);
  const { reloadOrgs, isAddressOutdated } = page.workspace;

  // The person's role may have changed.
  useEffect(() => {
    reloadOrgs().catch((error) => console.error('[memory] workspaces failed', error));
  }, [reloadOrgs]);
  return { ...page, openId: isAddressOutdated ? null : page.search.get(parameter) };
}
