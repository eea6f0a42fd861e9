/** The apps that can be connected without a managed service. */

export interface IntegrationCatalogItem {
  /**
   * What catalogItem looks up, letter for letter: "Linear" finds nothing where "linear" does.
   */
  id: string;
  name: string;
  tagline: string;
  /**
   * In the built-in list, a key of CATEGORY_LABEL.
   */
  category: string;
  categoryLabel?: string;
  logoUrl?: string;
  customBadge?: boolean;
  toolsCount?: number;
  /** Has hosted actions, which need no account and have prices. */
  instantSupported?: boolean;
  /** False where the managed service hosts no sign-in, so that credentials are typed in. */
  composioManagedOAuth?: boolean;
  tokenLabel: string;
  tokenHelpUrl?: string;
}

/**
 * publicForm takes these two fields off by name. Another field added here would go out with the
 * public item until it is taken off there too, and the compiler wouldn't object.
 */
interface CatalogEntry extends IntegrationCatalogItem {
  /** The vendor's hosted endpoint. */
  mcpUrl: string;
  /** Whether that endpoint takes a pasted key or only a person's OAuth session. */
  credentialKind: 'api_key' | 'hosted_oauth';
}

interface CatalogCategory {
  id: string;
  name: string;
  count?: number;
}

interface CatalogPagination {
  /** From 0. */
  page: number;
  pageSize: number;
  total: number;
  totalPages: number;
}

export type CatalogSort = 'popular' | 'name';

export interface IntegrationCatalogPage {
  connect: { oauth: boolean };
  catalog: IntegrationCatalogItem[];
  pagination: CatalogPagination;
  categories: CatalogCategory[];
  catalogSource?: 'composio' | 'static';
}

/**
 * Ids must be unique, as lookups take the first hit. "custom" has to stay, because
 * customCatalogItemPublic counts on finding it. Its empty `mcpUrl` marks it as having no vendor,
 * and the functions below test for that before they parse, since new URL('') throws.
 */
export const INTEGRATION_CATALOG: CatalogEntry[] = [
  {
    id: 'linear',
    name: 'Linear',
    tagline: 'Read issues and projects; file and update issues from your account.',
    category: 'planning',
    mcpUrl: 'https://mcp.linear.app/mcp',
    credentialKind: 'api_key',
    tokenLabel: 'Linear API key',
    tokenHelpUrl: 'https://linear.app/settings/account/security',
  },
  {
    id: 'sentry',
    name: 'Sentry',
    tagline: 'Pull issues, events, and stack traces into incident runs.',
    category: 'observability',
    mcpUrl: 'https://mcp.sentry.dev/mcp',
    credentialKind: 'hosted_oauth',
    tokenLabel: 'Sentry account',
    tokenHelpUrl: 'https://docs.sentry.io/product/sentry-mcp/',
  },
  {
    id: 'notion',
    name: 'Notion',
    tagline: 'Search specs and docs; append pages when you allow writes.',
    category: 'docs',
    mcpUrl: 'https://mcp.notion.com/mcp',
    credentialKind: 'hosted_oauth',
    tokenLabel: 'Notion account',
    tokenHelpUrl: 'https://developers.notion.com/docs/mcp',
  },
  {
    id: 'github',
    name: 'GitHub',
    tagline: 'Issues, discussions, releases, and Actions beyond the git checkout.',
    category: 'code',
    mcpUrl: 'https://api.githubcopilot.com/mcp/',
    credentialKind: 'api_key',
    tokenLabel: 'GitHub personal access token',
    tokenHelpUrl: 'https://github.com/settings/personal-access-tokens',
  },
  {
    id: 'plain',
    name: 'Plain',
    tagline: 'Customer threads and support context for support runs.',
    category: 'support',
    mcpUrl: 'https://mcp.plain.com/mcp',
    credentialKind: 'api_key',
    tokenLabel: 'Plain API key',
    tokenHelpUrl: 'https://www.plain.com/docs/graphql/authentication',
  },
  {
    id: 'posthog',
    name: 'PostHog',
    tagline: 'Query product analytics, flags, and error tracking.',
    category: 'analytics',
    mcpUrl: 'https://mcp.posthog.com/mcp',
    credentialKind: 'api_key',
    tokenLabel: 'PostHog personal API key',
    tokenHelpUrl: 'https://app.posthog.com/settings/user-api-keys',
  },
  {
    id: 'custom',
    name: 'Custom MCP',
    tagline: 'Your own MCP server — name it (Titan, …) and connect with OAuth or an API key.',
    category: 'custom',
    mcpUrl: '',
    credentialKind: 'hosted_oauth',
    tokenLabel: 'Auth header value',
  },
];

export const CATEGORY_LABEL = new Map([
  ['planning', 'Planning'],
  ['observability', 'Observability'],
  ['docs', 'Docs'],
  ['code', 'Code'],
  ['support', 'Support'],
  ['analytics', 'Analytics'],
  ['custom', 'Custom'],
]);

/**
 * Undefined for an unknown id, which the callers below turn into a fallback or false.
 */
export const catalogItem = (id: string) => INTEGRATION_CATALOG.find((entry) => entry.id === id);

export const providerName = (id: string) => catalogItem(id)?.name ?? id;

/**
 * Copies the rest into a new object, so the entry in the list keeps its endpoint and kind.
 */
const publicForm = ({ mcpUrl: _url, credentialKind: _kind, ...item }: CatalogEntry): IntegrationCatalogItem => item;

export const staticCatalogPublic = () => INTEGRATION_CATALOG.map(publicForm);

export const customCatalogItemPublic = () => publicForm(catalogItem('custom')!);

/**
 * Looks for the whole query as one piece of text, ignoring case: "incident" finds Sentry by its
 * tagline, but "incident sentry" finds nothing. An empty or blank query matches every item, as
 * every text includes the empty one.
 */
export function matchesCatalogQuery(item: IntegrationCatalogItem, query: string): boolean {
  const wanted = query.trim().toLowerCase();
  const { name, id, tagline, category, categoryLabel = '' } = item;
  return [name, id, tagline, category, categoryLabel].some((text) => text.toLowerCase().includes(wanted));
}

/**
 * Drops outer spaces and all closing slashes, but keeps case. The lookbehind lets a match start
 * only at the first slash of a run, so a long run inside the text isn't tried again from each of
 * its slashes.
 */
const normalizeMcpUrl = (raw: string) => raw.trim().replace(/(?<!\/)\/+$/, '');

export function usesDefaultHostedMcp(provider: string, url: string): boolean {
  const hosted = catalogItem(provider)?.mcpUrl;
  // Both sides are normalized because GitHub's own entry ends in a slash. An unknown provider and
  // "custom" give false.
  return !!hosted && normalizeMcpUrl(url) === normalizeMcpUrl(hosted);
}

/** Whether a host lies in the app's own domain. Of a custom server none does: it has no vendor. */
export function isHostOfApp(provider: string, host: string): boolean {
  const hosted = catalogItem(provider)?.mcpUrl;
  // Keeps the last two labels: "mcp.linear.app" becomes "linear.app". An entry whose vendor sits
  // under a two-part suffix such as "co.uk" wouldn't fit this rule.
  const domain = hosted && new URL(hosted).hostname.split('.').slice(-2).join('.');
  // The dot before the domain matters: "notlinear.app" ends with "linear.app" but isn't part of
  // it. The host is compared as given, so it has to come in lower case.
  return !!domain && (host === domain || host.endsWith(`.${domain}`));
}

/** "plain" is too common a word to be told by a part of a host. */
const BRANDS_IN_HOSTS = ['linear', 'posthog', 'notion', 'sentry', 'github'];

export function inferMcpBrandFromUrl(url: string): string | undefined {
  if (!URL.canParse(url.trim())) return undefined;
  const host = new URL(url.trim()).hostname.toLowerCase();
  // An exact host goes first, whatever the path. Only so are "mcp.plain.com" told as plain and
  // "api.githubcopilot.com" found without the guess by brand.
  const hosted = INTEGRATION_CATALOG.find(({ mcpUrl }) => mcpUrl && new URL(mcpUrl).hostname === host);
  // Otherwise the first brand contained in the host wins, so "eu.posthog.com" gives "posthog".
  // This names a likely brand and, unlike isHostOfApp, says nothing of the domain.
  return hosted?.id ?? BRANDS_IN_HOSTS.find((brand) => host.includes(brand));
}
