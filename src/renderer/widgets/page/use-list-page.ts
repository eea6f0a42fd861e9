import { useEffect } from 'react';
import { query } from '../../api/request';
import { useSearchParams } from '../../api/tab-nav';
import { useAnswersFor } from '../../lib/resource';
import { useReadSearch, useRouter } from '../../navigation/router';
import { useWorkspaceScope } from '../../state/use-workspace-scope';

/** For a list at `path` whose address names its workspace and its open dialog. `shell` is for its `DashboardShell`. */
export function useListPage(path: string) {
  const search = useSearchParams();
  const readSearch = useReadSearch();
  const router = useRouter();
  const org = search.get('org') ?? undefined;
  const workspace = useWorkspaceScope(org);
  const { reloadOrgs } = workspace;
  const answersFor = useAnswersFor(workspace.scope);
  // A team that the address names and the person isn't in gives way once a fresh list lacks it.
  useEffect(() => {
    if (org) reloadOrgs().catch((error) => console.error('[list] workspaces not loaded', error));
  }, [org, reloadOrgs]);

  /** Changes these parameters of the address in place and keeps the others; null takes one out. */
  const setParams = (params: Record<string, string | null>) =>
    router.replace(path + query({ ...Object.fromEntries(readSearch()), ...params }));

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
    onSelectScope: (next: string) => {
      workspace.selectScope(next);
      // A reload would go back to the workspace that the address names.
      if (readSearch().has('org')) setParams({ org: null });
    },
    onNewTeam: () => workspace.setCreatingOrg((creating) => !creating),
    createHref: workspace.sessionCreateHref,
  };
  return { workspace, search, setParams, openCreated, shell };
}
