import { useState } from 'react';
import type { ConnectionPatch } from '../../../../common/api/integrations';
import { Button } from '../../../kit/button';
import { Form } from '../../../kit/form';
import { Input } from '../../../kit/input';

interface Props {
  /** Given where the address may be what is wrong. */
  mcpUrl?: string;
  /** Somebody else has typed the key, and it isn't sent to another address for them. */
  isKeyOfOther: boolean;
  busy: boolean;
  onSave: (patch: ConnectionPatch, onSaved: () => void) => void;
}

/** Replaces the key of a connection, or its address, and leaves the other as it is. */
export function CredentialsForm({ mcpUrl, isKeyOfOther, busy, onSave }: Props) {
  const [url, setUrl] = useState<string | null>(null);
  const [typedToken, setToken] = useState('');
  const address = url?.trim() ?? mcpUrl;
  const token = typedToken.trim();
  const isMoved = address !== mcpUrl;
  const needsKey = isMoved && isKeyOfOther;
  const isReady = isMoved ? address !== '' && (!needsKey || token !== '') : token !== '';
  const keyLabel = needsKey ? 'Key for this address' : 'Rotate token';
  return (
    <Form
      className="flex flex-wrap gap-2"
      onSubmit={() => {
        onSave({ ...(isMoved && { mcpUrl: address }), ...(token && { token }) }, () => {
          setUrl(null);
          setToken('');
        });
      }}
    >
      {mcpUrl && (
        <Input
          aria-label="MCP URL"
          spellCheck={false}
          autoComplete="off"
          className="max-w-96 min-w-52 flex-1"
          value={url ?? mcpUrl}
          onChange={(event) => setUrl(event.target.value)}
        />
      )}
      <Input
        type="password"
        aria-label={keyLabel}
        placeholder={needsKey ? keyLabel : `${keyLabel}…`}
        autoComplete="off"
        className="max-w-80 min-w-40 flex-1"
        value={typedToken}
        onChange={(event) => setToken(event.target.value)}
      />
      <Button type="submit" busy={busy} disabled={!isReady}>
        Save
      </Button>
    </Form>
  );
}
