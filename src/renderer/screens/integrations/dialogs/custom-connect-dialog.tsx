/*
 * Connects an MCP server by its address instead of picking it from the catalog. One form serves
 * two ways: OAuth opens a sign-in in the browser, while an API key makes the connection at once.
 * Both send the same address and label, and the chosen way changes the last part of the form and
 * the request. Name and address also go to the mark at the top while they are typed.
 */
import { useState } from 'react';
import { inferMcpBrandFromUrl } from '../../../../common/integration-catalog';
import { startCustomMcpOAuth } from '../../../api/integrations';
import { PloveLogo } from '../../../kit/brand/logo';
import { Segmented } from '../../../kit/segmented';
import { ProviderMark, providerMarkForConnection } from '../provider-mark';
import { ConnectFrame } from './connect-frame';
import { TextField } from './text-field';
import { type ConnectDialogProps, RETURN_TO, useConnect } from './use-connect';

const WAYS = [
  { value: 'oauth', label: 'OAuth' },
  { value: 'token', label: 'API key' },
] as const;

/** Adds a named MCP server as a team connection. */
export function CustomConnectDialog(props: ConnectDialogProps) {
  const connect = useConnect(props);
  const [name, setName] = useState('');
  const [url, setUrl] = useState('');
  // Token and header are held beside the way and not in the part that it shows, so they outlast a
  // switch to OAuth and back.
  const [way, setWay] = useState<'oauth' | 'token'>('oauth');
  const [token, setToken] = useState('');
  const [header, setHeader] = useState('Authorization');

  // The label is never empty: a name of spaces only becomes “Custom MCP”, and “ Titan ” becomes
  // “Titan”.
  const server = { mcpUrl: url.trim(), label: name.trim() || 'Custom MCP' };
  // Undefined where the address points to no known brand; the picture of the two marks then shows
  // the custom one.
  const brand = inferMcpBrandFromUrl(url);
  // After a failed health check the connection exists already, so the button stays busy until the
  // hook calls onDone. A second submit would make a second connection.
  const isBusy = connect.pending || connect.isMade;
  const [idle, busy] = way === 'oauth' ? ['Connect with OAuth', 'Redirecting…'] : ['Connect & test', 'Testing…'];

  // A token typed before a switch to OAuth isn't sent with the sign-in. In the other way an empty
  // key or header is sent as undefined, which is how a server without a sign-in is added.
  const submit = () =>
    way === 'oauth'
      ? connect.signIn(() => startCustomMcpOAuth(props.orgId, { ...server, returnTo: RETURN_TO }))
      : connect.create({
          ...server,
          provider: 'custom',
          scope: 'org',
          token: token || undefined,
          authHeader: header.trim() || undefined,
        });

  // Only the address is required, since the name has a default and the key may stay empty.
  return (
    <ConnectFrame
      mark={providerMarkForConnection('custom', [], server)}
      title="Add custom connector"
      subtitle="Team connection only. Name it, paste the MCP URL, then OAuth or an API key."
      error={connect.error}
      action={isBusy ? busy : idle}
      isBusy={isBusy}
      isReady={server.mcpUrl !== ''}
      onSubmit={submit}
      onClose={props.onClose}
    >
      <TextField label="Name" placeholder="Titan" autoFocus value={name} onChange={setName} />
      <TextField label="MCP URL" placeholder="https://mcp.titan.example/mcp" value={url} onChange={setUrl} />
      <div className="flex items-center justify-between gap-3 text-ui font-medium text-secondary">
        How to connect
        <Segmented label="How to connect" className="font-normal" options={WAYS} value={way} onChange={setWay} />
      </div>
      {way === 'oauth' ? (
        <div className="rounded-lg border border-line bg-page p-3">
          <div aria-hidden className="flex items-center gap-3 text-muted">
            <PloveLogo size={40} />↔
            <ProviderMark item={{ id: brand ?? 'custom', customBadge: brand !== undefined }} size={40} />
          </div>
          <p className="mt-2.5 text-sm text-muted">
            Opens the provider's sign-in in your browser. Tokens stay encrypted on Nuvra; mark the connection reviewed
            on Connected before room agents can call it.
          </p>
        </div>
      ) : (
        <>
          <TextField
            label="API key or bearer token"
            hint="Leave it empty for a server without a sign-in."
            type="password"
            value={token}
            onChange={setToken}
          />
          <TextField label="Auth header" value={header} onChange={setHeader} />
        </>
      )}
    </ConnectFrame>
  );
}
