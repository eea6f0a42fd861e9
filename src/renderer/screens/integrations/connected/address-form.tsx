import { useState } from 'react';
import type { ConnectionPatch } from '../../../../common/api/integrations';
import { Button } from '../../../kit/button';
import { Input } from '../../../kit/input';

interface Props {
  mcpUrl: string;
  /** Somebody else has typed the key, and it isn't sent to another address for them. */
  needsKey: boolean;
  busy: boolean;
  onSave: (patch: ConnectionPatch) => void;
}

/** Corrects the address of a connection that fails. */
export function AddressForm({ mcpUrl, needsKey, busy, onSave }: Props) {
  const [url, setUrl] = useState(mcpUrl);
  const [token, setToken] = useState('');
  const isReady = url.trim() !== '' && (!needsKey || token.trim() !== '');
  return (
    <form
      className="flex flex-wrap gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        onSave({ mcpUrl: url.trim(), ...(needsKey && { token: token.trim() }) });
      }}
    >
      <Input
        aria-label="MCP URL"
        spellCheck={false}
        autoComplete="off"
        className="max-w-96 min-w-60 flex-1"
        value={url}
        onChange={(event) => setUrl(event.target.value)}
      />
      {needsKey && (
        <Input
          type="password"
          aria-label="Key for this address"
          placeholder="Key for this address"
          autoComplete="off"
          className="max-w-60 min-w-40 flex-1"
          value={token}
          onChange={(event) => setToken(event.target.value)}
        />
      )}
      <Button type="submit" busy={busy} disabled={!isReady}>
        Correct address
      </Button>
    </form>
  );
}
