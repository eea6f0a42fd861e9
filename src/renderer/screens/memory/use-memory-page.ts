import { useEffect, useEffectEvent } from 'react';
import { useTabActive } from '../../lib/on-view';
import { scopeOf } from '../../state/scope-of';
import { useListPage } from '../../widgets/page/use-list-page';

/**
 * The workspace and the address of a screen that works on a team's memory. `openId` is the conversation or memory of
 * that workspace which the address names in `parameter`.
 */
export function useMemoryPage(path: string, parameter: 'thread' | 'memory') {
  const page = useListPage(path);
  const { scope, reloadOrgs, selectScope } = page.workspace;
  const askedOrg = page.search.get('org');

  // The person's role may have changed.
  useEffect(() => {
    reloadOrgs().catch((error) => console.error('[memory] workspaces failed', error));
  }, [reloadOrgs]);

  // The sidebar names the workspace whose memory this is. A tab in the background has no say in that.
  const isActive = useTabActive();
  useEffect(() => {
    if (askedOrg && isActive) selectScope(scopeOf(askedOrg));
  }, [askedOrg, isActive, selectScope]);

  // After a team was made here, or lost, the address still speaks of the former workspace.
  const isOutdated = Boolean(askedOrg && scopeOf(askedOrg) !== scope);
  const forgetAddress = useEffectEvent(() => page.setParams({ org: null, [parameter]: null }));
  useEffect(() => {
    if (isOutdated) forgetAddress();
  }, [isOutdated]);
  return { ...page, openId: isOutdated ? null : page.search.get(parameter) };
}
