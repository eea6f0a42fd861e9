/*
 * Lists the apps of the catalog with search, sorting, categories and paging. The catalog object
 * carries the query, the page that was loaded and the functions that change the query; toolbar,
 * chips and footer call these, and the rows and the summary line are worked out from it at each
 * render. A chosen row or the custom connector button ends in onConnect. Kept here are only the
 * app whose hosted actions are open and the entries that were loaded for them.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import {
  customCatalogItemPublic,
  type IntegrationCatalogItem,
  matchesCatalogQuery,
} from '../../../../common/integration-catalog';
import type { ConnectionScope } from '../../../../common/integrations';
import { Button } from '../../../kit/button';
import { Choice } from '../../../kit/choice';
import { FilterChoices } from '../../../kit/filter-choices';
import { Panel } from '../../../kit/panel';
import { SearchInput } from '../../../kit/search-input';
import { Spinner } from '../../../kit/spinner';
import type { TabProps } from '../tab-props';
import { AppRow } from './app-row';
import { HostedActions, useInstantTools } from './hosted-actions';
import type { Catalog } from './use-catalog';

interface Props extends TabProps {
  catalog: Catalog;
  onConnect: (item: IntegrationCatalogItem, scope: ConnectionScope) => void;
}

/**
 * Puts the custom connector among the apps of the page. The summary line keeps to the totals that
 * came with the page, so an entry added here doesn't change them.
 */
function rowsOf({ page, query, search }: Catalog): IntegrationCatalogItem[] {
  const custom = customCatalogItemPublic();
  // This category consists of the one entry, whatever the search or the loaded page holds.
  if (query.category === 'custom') return [custom];
  const isFirst = page.pagination.page === 0 && query.category === 'all';
  // Left out where the page has it already, since two rows would share one key, and where the
  // search doesn't match it.
  const addsCustom = isFirst && !page.catalog.some(({ id }) => id === 'custom') && matchesCatalogQuery(custom, search);
  return addsCustom ? [custom, ...page.catalog] : page.catalog;
}

function summaryOf({ page: { pagination }, query, search, source, categoryDisplayLabel }: Catalog): string {
  const { page, pageSize, total } = pagination;
  // A search of spaces only counts as none.
  const matching = search.trim() ? `matching “${search.trim()}”` : 'total';
  const within = query.category === 'all' ? '' : ` in ${categoryDisplayLabel(query.category)}`;
  // Pages count from 0. With 24 a page and 50 apps, page 2 starts at 2 × 24 + 1 and ends at the
  // total and not at 72, which gives 49–50. Without apps it reads 0–0 instead of 1–0.
  const range = `${total === 0 ? 0 : page * pageSize + 1}–${Math.min(total, (page + 1) * pageSize)}`;
  return `${total} apps ${matching}${within} · sorted by ${query.sort} · showing ${range} · source: ${source}`;
}

/** The apps that a workspace can connect, a page at a time. */
export function Marketplace({ orgId, canManage, connections, catalog, onConnect }: Props) {
  // A single id, so opening the actions of one app closes those of another.
  const [openId, setOpenId] = useState<string | null>(null);
  const instant = useInstantTools(orgId);
  const rows = rowsOf(catalog);
  // Counts from 0 here but from 1 in the footer, so Next is disabled as soon as page + 1 reaches
  // totalPages.
  const { page, totalPages } = catalog.page.pagination;

  function toggleInstantDetails(id: string): void {
    setOpenId(openId === id ? null : id);
    // Also called on closing, where it does nothing because the entry is there since the opening.
    instant.load(id);
  }

  // While loading, only the rows and the footer are replaced; search and chips stay usable. The
  // placeholder counts 61 pixels a row, 60 for the row and 1 for the line between, less the line
  // that the last one lacks: three rows give 182, and no rows count as one.
  return (
    <div className="flex flex-col gap-3">
      <Toolbar
        catalog={catalog}
        canManage={canManage}
        onAddCustom={() => onConnect(customCatalogItemPublic(), 'org')}
      />
      <CategoryChips catalog={catalog} />
      <p className="text-xs text-muted tabular-nums">{summaryOf(catalog)}</p>
      <Panel className="divide-y divide-line overflow-hidden">
        {catalog.loading ? (
          // As high as the rows that it stands in for, so that the page doesn't jump.
          <div style={{ height: Math.max(1, rows.length) * 61 - 1 }}>
            <Spinner className="h-15 justify-center">Loading apps…</Spinner>
          </div>
        ) : (
          rows.map((item) => (
            <div key={item.id}>
              <AppRow
                item={item}
                catalog={catalog}
                connections={connections}
                canManage={canManage}
                onConnect={onConnect}
              />
              {item.instantSupported && (
                <HostedActions
                  isOpen={openId === item.id}
                  entry={instant.entries.get(item.id)}
                  onToggle={() => toggleInstantDetails(item.id)}
                />
              )}
            </div>
          ))
        )}
        {!catalog.loading && rows.length === 0 && <p className="px-4 py-5 text-muted">No app matches.</p>}
        {!catalog.loading && totalPages > 1 && (
          <footer className="flex items-center gap-2 px-4 py-2">
            <span className="mr-auto text-sm text-muted tabular-nums">{`Page ${page + 1} of ${totalPages}`}</span>
            <Button size="sm" disabled={page === 0} onClick={() => catalog.change({ page: page - 1 })}>
              Previous
            </Button>
            <Button size="sm" disabled={page + 1 >= totalPages} onClick={() => catalog.change({ page: page + 1 })}>
              Next
            </Button>
          </footer>
        )}
      </Panel>
    </div>
  );
}

/**
 * The custom button needs the right to manage because it makes a team connection. Search text goes
 * through setSearch, since the catalog holds it apart from the query that the sorting changes.
 */
function Toolbar({
  catalog,
  canManage,
  onAddCustom,
}: Pick<Props, 'catalog' | 'canManage'> & { onAddCustom: () => void }) {
  return (
    <div className="flex flex-wrap items-center gap-2">
      <SearchInput
        label="Search marketplace apps"
        placeholder="Search apps (name, slug, description…)"
        value={catalog.search}
        onChange={catalog.setSearch}
        className="min-w-48"
      />
      {/* A disabled button shows no tooltip of its own. */}
      <span title={canManage ? 'Add a named MCP server (OAuth or API key)' : 'Only admins can add Custom MCP'}>
        <Button variant="primary" icon={Plus} disabled={!canManage} onClick={onAddCustom}>
          Add custom connector
        </Button>
      </span>
      <div className="flex items-center gap-2 pl-1 text-ui text-muted">
        Sort
        <Choice
          aria-label="Sort marketplace apps"
          boxClassName="w-32"
          className="bg-surface"
          value={catalog.query.sort}
          options={[
            ['popular', 'Popular'],
            ['name', 'Name (A–Z)'],
          ]}
          onChange={(sort) => catalog.change({ sort })}
        />
      </div>
    </div>
  );
}

function CategoryChips({ catalog: { page, source, query, change } }: { catalog: Catalog }) {
  // A category without a count is treated as empty and gets no chip. Numbers are shown for one
  // source only: there a category “Email” with 12 apps reads “Email (12)”, elsewhere just “Email”.
  const chips = page.categories
    .filter(({ count = 0 }) => count > 0)
    .map(({ id, name, count }) => ({ id, name: source === 'composio' ? `${name} (${count})` : name }));
  // “All” is put in front by hand, so it can be chosen even when no category has apps.
  return (
    <FilterChoices
      label="Marketplace categories"
      look="chips"
      choices={[{ id: 'all', name: 'All' }, ...chips]}
      chosen={query.category}
      onChoose={(category) => change({ category })}
    />
  );
}
