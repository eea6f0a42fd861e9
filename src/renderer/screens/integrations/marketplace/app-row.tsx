/*
 * Shows one marketplace app as a single button that starts a connection. From the existing
 * connections and the person's rights it works out whether a personal or a team connection can
 * still be made, and passes the app with that scope to onConnect. If neither can, the button is
 * disabled.
 */
import { ChevronRight, Wallet } from 'lucide-react';
import { catalogItem, type IntegrationCatalogItem } from '../../../../common/integration-catalog';
import type { ConnectionScope } from '../../../../common/integrations';
import { Badge } from '../../../kit/badge';
import { ProviderMark } from '../provider-mark';
import type { TabProps } from '../tab-props';
import type { Catalog } from './use-catalog';

interface Props extends Pick<TabProps, 'connections' | 'canManage'> {
  item: IntegrationCatalogItem;
  catalog: Catalog;
  onConnect: (item: IntegrationCatalogItem, scope: ConnectionScope) => void;
}

export function AppRow({ item, catalog, connections, canManage, onConnect }: Props) {
  const isCustom = item.id === 'custom';
  // Connections that aren't there yet count as none, so a row can offer to connect before they
  // have arrived.
  const teamCount = connections?.org.filter(({ provider }) => provider === item.id).length ?? 0;
  const hasPersonal = connections?.personal.some(({ provider }) => provider === item.id) ?? false;
  const mayPersonal = !isCustom && !hasPersonal;
  // A catalog app takes one personal and one team connection, the latter only from those who can
  // manage. Custom servers are for the team alone, and having some doesn't prevent another. With a
  // personal connection made and none for the team, an admin can still connect the app and a
  // member can't.
  const mayConnect = mayPersonal || (canManage && (isCustom || teamCount === 0));
  const needsOauth = catalogItem(item.id)?.credentialKind === 'hosted_oauth' && !catalog.page.connect.oauth;
  // Parts that don't apply are false or undefined and are filtered out before the join, so no
  // separator is left over. The count is compared with undefined so that 0 still shows as “~0
  // actions”.
  const details = [
    item.categoryLabel ?? catalog.categoryDisplayLabel(item.category),
    item.tagline,
    item.toolsCount !== undefined && `~${item.toolsCount} actions`,
    isCustom && (teamCount > 0 ? `${teamCount} connected` : 'OAuth or API key'),
    !isCustom && needsOauth && 'Sign in with the provider (OAuth).',
  ];

  // Personal comes first: the team scope is passed on only for a custom server or once the person
  // has a connection of their own.
  return (
    <button
      type="button"
      disabled={!mayConnect}
      title={isCustom ? 'Add a named MCP server' : undefined}
      onClick={() => onConnect(item, mayPersonal ? 'personal' : 'org')}
      className="flex min-h-15 w-full items-center gap-3 px-4 py-2.5 text-left -outline-offset-2 transition-colors duration-(--time-hover) enabled:hover:bg-control/50"
    >
      <ProviderMark item={item} size={36} />
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-1.5 font-medium text-ink">
          {item.name}
          {item.instantSupported && <Wallet size={14} role="img" aria-label="Hosted" className="text-muted" />}
        </span>
        <span className="line-clamp-2 text-sm text-muted">{details.filter(Boolean).join(' · ')}</span>
      </span>
      {!isCustom && (teamCount > 0 || hasPersonal) && (
        <Badge tone="success" className="hidden @2xl:inline-flex">
          Connected
        </Badge>
      )}
      {mayConnect && <span className="text-ui font-medium text-secondary">{isCustom ? 'Add' : 'Connect'}</span>}
      {!mayConnect && !isCustom && <span className="text-ui text-muted">Connected</span>}
      <ChevronRight size={14} className="shrink-0 text-faint" />
    </button>
  );
}
