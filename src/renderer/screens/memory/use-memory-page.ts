import { useListPage } from '../../widgets/page/use-list-page';

/**
 * The workspace and the address of a screen that works on a team's memory. `openId` is the conversation or memory of
 * that workspace which the address names in `parameter`.
 */
export function useMemoryPage(parameter: 'thread' | 'memory') {
  const page = useListPage(parameter);
  return { ...page, openId: page.workspace.isAddressOutdated ? null : page.search.get(parameter) };
}
