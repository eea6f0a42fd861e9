import { useEffect, useState } from 'react';
import {
  CATEGORY_LABEL,
  type CatalogSort,
  type IntegrationCatalogPage,
  staticCatalogPublic,
} from '../../../../common/integration-catalog';
import { fetchCatalog } from '../../../api/integrations';
import { useResource } from '../../../lib/resource';

const MARKETPLACE_PAGE_SIZE = 25;
const SEARCH_DELAY_MS = 250;

const BUILT_IN: IntegrationCatalogPage = {
  connect: { oauth: false },
  catalog: staticCatalogPublic(),
  pagination: { page: 0, pageSize: MARKETPLACE_PAGE_SIZE, total: staticCatalogPublic().length, totalPages: 1 },
  categories: [],
};

export type Catalog = ReturnType<typeof useCatalog>;

/** The marketplace's page with its filter, sort and search. Nothing is loaded before the tab was first shown. */
export function useCatalog(orgId: string, isShown: boolean) {
  const [query, setQuery] = useState({ page: 0, category: 'all', q: '', sort: 'popular' as CatalogSort });
  const [search, setSearch] = useState('');
  const [wasShown, setWasShown] = useState(isShown);
  if (isShown && !wasShown) setWasShown(true);

  const { data, error, loading, reload } = useResource(wasShown ? JSON.stringify([orgId, query]) : null, () =>
    fetchCatalog(orgId, { ...query, pageSize: MARKETPLACE_PAGE_SIZE }),
  );
  // The page before stays where the next one fails.
  const [page, setPage] = useState(BUILT_IN);
  if (data && data !== page) setPage(data);

  const typed = search.trim();
  useEffect(() => {
    if (!isShown || typed === query.q) return;
    const timer = setTimeout(() => setQuery((held) => ({ ...held, q: typed, page: 0 })), SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isShown, typed, query.q]);

  const source = page.catalogSource ?? (page.connect.oauth ? 'composio' : 'static');
  return {
    page,
    source,
    query,
    search,
    error,
    loading,
    reload,
    setSearch,
    /** Without a page of its own, a change starts at the first. */
    change: (patch: Partial<typeof query>) => setQuery({ ...query, page: 0, ...patch }),
    categoryDisplayLabel: (id: string) =>
      (source === 'composio' ? page.categories.find((each) => each.id === id)?.name : CATEGORY_LABEL.get(id)) ?? id,
  };
}
