import { useSearchParams } from '../../api/tab-nav';
import { useAnswersFor } from '../../lib/resource';
import { useRouter } from '../../navigation/router';
import { useChangeSearch } from '../../navigation/use-change-search';
import { usePageWorkspace } from './use-page-workspace';

/**
 * For a list whose address names its workspace and its open dialog. `within` names a parameter of that workspace.
 */
export function useListPage(within?: string) {
  const search = useSearchParams();
  const router = useRouter();
  const workspace = usePageWorkspace(within);
  const answersFor = useAnswersFor(workspace.scope);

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
  return { workspace, search, setParams, openCreated };
}
