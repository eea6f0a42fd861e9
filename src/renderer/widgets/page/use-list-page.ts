import { useEffect } from 'react';
import { useSearchParams } from '../../api/tab-nav';
import { useAnswersFor } from '../../lib/resource';
import { useRouter } from '../../navigation/router';
import { useChangeSearch } from '../../navigation/use-change-search';
import { usePageWorkspace } from './use-page-workspace';

/**
 * For a list whose address names its workspace and its open dialog. `within` names a parameter of that workspace, and
 * `shell` is for the page's `DashboardShell`.
 */
export function useListPage(within?: string) {
  const search = useSearchParams();
  const router = useRouter();
  const org = search.get('org');
  const workspace = usePageWorkspace(within);
  const { reloadOrgs } = workspace;
  const answersFor = useAnswersFor(workspace.scope);
  // A team that the address names and the person isn't in gives way once a fresh list lacks it.
  useEffect(() => {
    if (org) reloadOrgs().catch((error) => console.error('[list] workspaces not loaded', error));
  }, [org, reloadOrgs]);

  /** Changes these parameters of the address in place and keeps the others; null takes one out. */
  const setParams = useChangeSearch();

  /** Closes the dialog and shows what it made. It reports also after it was closed, when the tab may have moved on. */
  const openCreated = (href: string) =>
    void answersFor(
      async () => {},
      () => {
        setParams({ compose: null });
        router.push(href);
      },
    );

  const shell = {
    onSelectScope: workspace.selectScope,
    onNewTeam: () => workspace.setCreatingOrg((creating) => !creating),
    createHref: workspace.sessionCreateHref,
  };
  return { workspace, search, setParams, openCreated, shell };
}
