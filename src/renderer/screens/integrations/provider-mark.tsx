import { type IntegrationCatalogItem, inferMcpBrandFromUrl } from '../../../common/integration-catalog';
import { ProviderLogo } from '../../widgets/logos/provider-logo';

export type ProviderMarkItem = Pick<IntegrationCatalogItem, 'id' | 'logoUrl' | 'customBadge'>;

export function providerMarkForConnection(
  provider: string,
  marketplace: IntegrationCatalogItem[],
  { providerLogoUrl, mcpUrl = '', label = '' }: { providerLogoUrl?: string; mcpUrl?: string; label?: string } = {},
): ProviderMarkItem {
  if (provider !== 'custom') {
    return { id: provider, logoUrl: providerLogoUrl || marketplace.find(({ id }) => id === provider)?.logoUrl };
  }
  // A server that is named after a known brand gets that brand's mark.
  const slug = label
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '')
    .slice(0, 12);
  const id = inferMcpBrandFromUrl(mcpUrl) ?? (providerLogoUrl || slug.length < 2 ? 'custom' : slug);
  return { id, logoUrl: providerLogoUrl, customBadge: true };
}

export function ProviderMark({ item, size = 28 }: { item: ProviderMarkItem; size?: number }) {
  return <ProviderLogo id={item.id} logoUrl={item.logoUrl} customBadge={item.customBadge} size={size} />;
}
