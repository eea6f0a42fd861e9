/*
 * Gathers what one catalog app needs for a connection and sends it in one of three ways. The way
 * follows from the OAuth flag that is passed in and from the app's own setting; it then decides
 * which fields are shown, when the button is enabled and which request a submit makes. All typed
 * values live in the dialog component, those of the advanced part too, so hiding that part loses
 * nothing. The hook useConnect holds the state of the request, and ConnectFrame draws the dialog
 * around the fields.
 */
import { KeyRound } from 'lucide-react';
import { useState } from 'react';
import {
  catalogItem,
  type IntegrationCatalogItem,
  isHostOfApp,
  usesDefaultHostedMcp,
} from '../../../../common/integration-catalog';
import type { ConnectionScope } from '../../../../common/integrations';
import { fetchComposioConnectFields, startComposioIntegrationOAuth } from '../../../api/integrations';
import { Button } from '../../../kit/button';
import { Segmented } from '../../../kit/segmented';
import { Spinner } from '../../../kit/spinner';
import { useResource } from '../../../lib/resource';
import { ConnectFrame } from './connect-frame';
import { OauthBlock } from './oauth-block';
import { TextField } from './text-field';
import { type ConnectDialogProps, RETURN_TO, useConnect } from './use-connect';

const SCOPES = [
  { value: 'personal', label: 'Personal' },
  { value: 'org', label: 'Team' },
] as const;

interface Props extends ConnectDialogProps {
  connectMeta: { oauth: boolean };
  item: IntegrationCatalogItem;
  scope: ConnectionScope;
}

/** Connects an app of the marketplace: by the managed service's sign-in, by the fields that it asks for, or by a token. */
export function ConnectDialog(props: Props) {
  const { orgId, connectMeta, item, onClose } = props;
  const entry = catalogItem(item.id);
  // With connectMeta.oauth off, a token is the way whatever the item says. Otherwise just an
  // explicit false leads to the fields: an item that leaves composioManagedOAuth undefined goes by
  // OAuth.
  const way = !connectMeta.oauth ? 'token' : item.composioManagedOAuth === false ? 'fields' : 'oauth';
  const connect = useConnect(props);
  // The prop gives the first choice only; from then on the person's choice is held here.
  const [scope, setScope] = useState(props.scope);
  const [token, setToken] = useState('');
  const [credentials, setCredentials] = useState<Record<string, string>>({});
  const [advanced, setAdvanced] = useState({
    mcpUrl: entry?.mcpUrl ?? '',
    authHeader: 'Authorization',
    expiry: '',
    label: '',
  });
  // Where this fails, a single token is asked for.
  const asked = useResource(way === 'fields' ? `${orgId}/${item.id}` : null, () =>
    fetchComposioConnectFields(orgId, item.id),
  );

  // Empty while the request still runs too, so isLoading has to be checked beside it before the
  // single token field is shown.
  const fields = asked.data?.fields ?? [];
  const isLoading = way === 'fields' && asked.loading;
  const mcpUrl = advanced.mcpUrl.trim();
  // A pasted token is refused for an app with hosted OAuth while the address is still the default
  // one. An emptied address counts as the one of the catalog, so clearing the field doesn't lift
  // the block.
  const isBlocked =
    way === 'token' &&
    entry?.credentialKind === 'hosted_oauth' &&
    usesDefaultHostedMcp(item.id, mcpUrl || entry.mcpUrl);
  const isElsewhere = way === 'token' && URL.canParse(mcpUrl) && !isHostOfApp(item.id, new URL(mcpUrl).hostname);
  // Where fields were asked for, each needs more than spaces. Otherwise a token is needed, except
  // on a server that isn't the app's own, which may have no sign-in.
  const isComplete =
    fields.length > 0 ? fields.every(({ name }) => credentials[name]?.trim()) : isElsewhere || token.trim() !== '';
  // The hook doesn't set isRedirected back, so the button stays busy once the browser was opened
  // and the sign-in isn't started twice from here.
  const isBusy = connect.pending || connect.isRedirected;

  function submit(): Promise<void> {
    const app = { provider: item.id, scope };
    if (way === 'oauth')
      return connect.signIn(() => startComposioIntegrationOAuth(orgId, { ...app, returnTo: RETURN_TO }));
    // Without fields to fill in, the single token takes the place of the credentials; the two are
    // never sent together.
    if (way === 'fields') return connect.create({ ...app, ...(fields.length > 0 ? { credentials } : { token }) });
    // Blank texts become undefined, so no empty string is sent as an address, a label or a header.
    // The expiry is read as midnight UTC at the start of the day, whatever the local time zone:
    // 2030-01-02 gives 1893542400000. No date gives null.
    const details = {
      mcpUrl: mcpUrl || undefined,
      label: advanced.label.trim() || undefined,
      authHeader: advanced.authHeader.trim() || undefined,
      expiresAt: advanced.expiry ? Date.parse(`${advanced.expiry}T00:00:00Z`) : null,
    };
    // The advice is shown only if the connection was made but its health check failed. It starts
    // with a space because it is put right after the full stop of that error.
    return connect.create({ ...app, token: token || undefined, ...details }, ' You can fix the token from Connected.');
  }

  const [idle, busy] = way === 'oauth' ? ['Connect', 'Redirecting…'] : ['Connect & test', 'Testing…'];
  // OAuth needs no input, so its button is enabled at once. The other ways wait until the input is
  // complete and nothing is blocked or loading, and isMade prevents a second connection while the
  // error of the first is being read.
  return (
    <ConnectFrame
      mark={item}
      title={`Connect ${item.name}`}
      subtitle={item.tagline}
      error={connect.error}
      action={isBusy ? busy : idle}
      isBusy={isBusy}
      isReady={way === 'oauth' || (isComplete && !isBlocked && !isLoading && !connect.isMade)}
      onSubmit={submit}
      onClose={onClose}
    >
      <Segmented label="Whose connection" className="self-start" options={SCOPES} value={scope} onChange={setScope} />
      {way === 'fields' && (
        <p className="text-sm text-muted">
          {`Composio does not host sign-in for ${item.name}. Paste the required credentials — Nuvra stores them via Composio and never exposes them to agents.`}
        </p>
      )}
      {isBlocked && <OauthBlock item={item} />}
      {isLoading && <Spinner className="text-ui">Loading required fields…</Spinner>}
      {fields.map(({ name, label, description, secret }, index) => (
        <TextField
          key={name}
          label={label}
          hint={description}
          type={secret ? 'password' : 'text'}
          autoFocus={index === 0}
          help={
            index === 0
              ? { url: asked.data?.helpUrl ?? item.tokenHelpUrl, label: `Open ${item.name} credential docs` }
              : undefined
          }
          value={credentials[name] ?? ''}
          onChange={(value) => setCredentials({ ...credentials, [name]: value })}
        />
      ))}
      {way !== 'oauth' && !isBlocked && !isLoading && fields.length === 0 && (
        <TextField
          label={item.tokenLabel}
          type="password"
          hint={isElsewhere ? 'Leave it empty for a server without a sign-in.' : undefined}
          // Where a block lifts, the person is typing the address.
          autoFocus={way === 'fields' || entry?.credentialKind !== 'hosted_oauth'}
          help={{ url: item.tokenHelpUrl, label: `Open ${item.name} to get ${item.tokenLabel}` }}
          value={token}
          onChange={setToken}
        />
      )}
      {way === 'token' && (
        <Advanced name={item.name} isElsewhere={isElsewhere} values={advanced} onChange={setAdvanced} />
      )}
    </ConnectFrame>
  );
}

/**
 * Held as typed, with an empty string for what isn't set; submit turns them into the values of the
 * request.
 */
type AdvancedValues = Record<'mcpUrl' | 'authHeader' | 'expiry' | 'label', string>;

/**
 * The optional details of a token connection. Only whether they are unfolded is kept here.
 */
function Advanced({
  name,
  isElsewhere,
  values,
  onChange,
}: {
  name: string;
  isElsewhere: boolean;
  values: AdvancedValues;
  onChange: (values: AdvancedValues) => void;
}) {
  const [isOpen, setOpen] = useState(false);
  // Ties a field to one of the values. Since onChange replaces the whole object, the other three
  // are copied along; without that, typing a label would lose the address.
  const bound = (key: keyof AdvancedValues) => ({
    value: values[key],
    onChange: (value: string) => onChange({ ...values, [key]: value }),
  });
  return (
    <>
      <p className="flex gap-2 text-sm text-muted">
        <KeyRound size={14} className="mt-0.5 shrink-0" />
        Encrypted at rest. Agents aren't given it — they call an Nuvra-hosted MCP proxy that enforces team policy and
        audits every call.
      </p>
      <Button
        variant="ghost"
        size="sm"
        className="-my-1 -ml-2 self-start"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        {isOpen ? 'Hide advanced' : 'Advanced (self-hosted URL, header, expiry)'}
      </Button>
      {isOpen && (
        <>
          {/* In a low window the focus also brings the fields into view. */}
          <TextField
            label="MCP URL"
            placeholder="https://…/mcp"
            hint={
              isElsewhere ? `Not ${name}’s own address: agents use it only while Policy allows its host.` : undefined
            }
            autoFocus
            {...bound('mcpUrl')}
          />
          <div className="grid grid-cols-2 gap-3">
            <TextField label="Auth header" {...bound('authHeader')} />
            <TextField label="Token expires" type="date" max="9999-12-31" {...bound('expiry')} />
          </div>
          <TextField label="Label" placeholder={name} {...bound('label')} />
        </>
      )}
    </>
  );
}
