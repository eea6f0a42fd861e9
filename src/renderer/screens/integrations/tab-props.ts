import type { IntegrationCatalogItem } from '../../../common/integration-catalog';
import type { IntegrationConnections } from '../../../common/integrations';

/** What the hub gives the tabs that show connections. */
export interface TabProps {
  orgId: string;
  userId: string;
  canManage: boolean;
  /** Null while they load. */
  connections: IntegrationConnections | null;
  /** The items of the marketplace's current page, for names and logos. */
  marketplace: IntegrationCatalogItem[];
  /** Loads connections, leases, policy and bundle again. */
  onChanged: () => Promise<unknown>;
}
