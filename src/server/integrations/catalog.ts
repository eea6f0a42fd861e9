import type { CatalogQuery } from '../../common/api/integrations';
import {
  CATEGORY_LABEL,
  type IntegrationCatalogPage,
  matchesCatalogQuery,
  staticCatalogPublic,
} from '../../common/integration-catalog';
import { compareNames } from '../../common/names';

export function catalogPage({ page, pageSize, category, q, sort }: CatalogQuery): IntegrationCatalogPage {
  const all = staticCatalogPublic();
  const found = all.filter((item) => (!category || item.category === category) && matchesCatalogQuery(item, q));
  if (sort === 'name') found.sort((a, b) => compareNames(a.name, b.name));
  return {
    connect: { oauth: false },
    catalogSource: 'static',
    catalog: found.slice(page * pageSize, (page + 1) * pageSize),
    pagination: { page, pageSize, total: found.length, totalPages: Math.max(1, Math.ceil(found.length / pageSize)) },
    categories: [...CATEGORY_LABEL].map(([id, name]) => ({
      id,
      name,
      count: all.filter((item) => item.category === id).length,
    })),
  };
}
