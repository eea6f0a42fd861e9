/*
 * Tells a person why an app can't be connected with a pasted key, and stands where the connect
 * dialog would show its token field. The reason is picked by the id of the app, a button opens the
 * app's help page if it has one, and the last line points to the custom connector.
 */
import { ExternalLink } from 'lucide-react';
import { catalogItem, type IntegrationCatalogItem, providerName } from '../../../../common/integration-catalog';
import { platformConfig } from '../../../api/platform';
import { Button } from '../../../kit/button';

/**
 * Two apps have a text of their own because their ways out differ; the others get the general
 * sentence at the end.
 */
function hostedOAuthConnectBlockedMessage(provider: string): string {
  // The address is put into the text as it is, so the app needs a catalog entry. The connect
  // dialog checks for one before it shows this block.
  const [name, mcpUrl] = [providerName(provider), catalogItem(provider)?.mcpUrl];
  if (provider === 'notion') {
    return `${name}'s hosted MCP (${mcpUrl}) requires a user OAuth session. Notion internal integration secrets and personal access tokens do not work on that endpoint. Plove Vuradadizevo Riz only supports long-lived API keys today (Linear works this way). Notion support needs an OAuth connect flow — use Linear for now, or point Advanced → MCP URL at a self-hosted MCP bridge that accepts bearer tokens.`;
  }
  if (provider === 'sentry') {
    return `${name}'s hosted MCP (${mcpUrl}) only accepts OAuth on the remote HTTP endpoint. Sentry User Auth Tokens work with the local \`@sentry/mcp-server\` stdio transport, not with a pasted Bearer token here. Plove does not run OAuth for Sentry yet — use Linear, or self-host Sentry MCP and set a custom MCP URL in Advanced.`;
  }
  return `${name}'s hosted MCP requires OAuth; API keys are not supported on ${mcpUrl}.`;
}

/** Why a pasted key can't reach an app's own endpoint, and the way that does. */
export function OauthBlock({ item: { id, name, tokenHelpUrl } }: { item: IntegrationCatalogItem }) {
  // Goes right after “with OAuth” in the last line, hence the space in front. The {token} is meant
  // to be read as it stands: this is a plain string, so nothing is filled in.
  const withKey = id === 'sentry' ? ' or, for Sentry’s events too, with the API key “Sentry-Bearer {token}”' : '';
  return (
    <>
      <div className="rounded-md border border-warning-line bg-warning-soft px-3 py-2.5 text-sm break-words">
        <p className="text-ui font-medium text-warning-text">{`OAuth required for ${name}`}</p>
        <p className="mt-1 text-secondary">{hostedOAuthConnectBlockedMessage(id)}</p>
        {tokenHelpUrl && (
          <Button
            size="sm"
            icon={ExternalLink}
            className="mt-2"
            onClick={() => platformConfig.openExternal(tokenHelpUrl)}
          >
            Vendor MCP docs
          </Button>
        )}
      </div>
      <p className="text-sm text-secondary">{`An admin can add ${name} by “Add custom connector” with OAuth${withKey}.`}</p>
    </>
  );
}
