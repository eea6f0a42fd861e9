import { useEffect, useEffectEvent } from 'react';
import { useSearchParams } from '../../api/tab-nav';
import { useTabActive } from '../../lib/on-view';
import { useChangeSearch } from '../../navigation/use-change-search';
import { reloadOrgs } from '../../state/orgs-store';
import { scopeOf } from '../../state/scope-of';
import { useWorkspaceScope, type WorkspaceScopeValue } from '../../state/use-workspace-scope';

interface PageWorkspace extends WorkspaceScopeValue {
  /** The address still names the workspace that was left, and what `within` names is in that one. */
  isAddressOutdated: boolean;
}

/**
 * The workspace of a page whose address may name one in "org". The sidebar turns to it, and once another workspace is
 * chosen the address forgets it, or the next reload would lead back. `within` is a parameter that goes with it.
 */
export function usePageWorkspace(within?: string): PageWorkspace {
  const named = useSearchParams().get('org') || undefined;
  const workspace = useWorkspaceScope(named);
  const { scope, selectScope } = workspace;

  // The person's role may have changed, and a team that the address names and they aren't in gives way to a fresh list.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each address
  useEffect(() => {
    reloadOrgs().catch((error) => console.error('[page] workspaces not loaded', error));
  }, [named]);

  // A tab in the background has no say in what the sidebar shows.
  const isActive = useTabActive();
  useEffect(() => {
    if (named && isActive) selectScope(scopeOf(named));
  }, [named, isActive, selectScope]);

  const changeSearch = useChangeSearch();
  const isAddressOutdated = named !== undefined && scopeOf(named) !== scope;
  const forget = useEffectEvent(() => changeSearch({ org: null, ...(within && { [within]: null }) }));
  useEffect(() => {
    if (isAddressOutdated) forget();
  }, [isAddressOutdated]);
  return { ...workspace, isAddressOutdated };
}
