/*
 * Runs the requests of the connect dialogs and holds their state. A new connection calls onDone at
 * once, unless its health check failed: then the error stays up for READING_MS first. A sign-in
 * opens the browser and doesn't call onDone.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { NewConnection } from '../../../../common/api/integrations';
import { createConnection } from '../../../api/integrations';
import { platformConfig } from '../../../api/platform';
import { useAction } from '../../../lib/use-action';

export const RETURN_TO = '/integrations?tab=connected';
const READING_MS = 2500;

export interface ConnectDialogProps {
  orgId: string;
  onClose: () => void;
  /** A connection was made. */
  onDone: () => void;
}

/** The two requests of a connect dialog. A connection whose test failed is made all the same, once that was read. */
export function useConnect({ orgId, onDone }: ConnectDialogProps) {
  const { run, pending, error, setError } = useAction(orgId, 'Failed to connect');
  const [isMade, setMade] = useState(false);
  const [isRedirected, setRedirected] = useState(false);

  // Calls the latest onDone without being a dependency of the effect, so a parent that renders
  // again with a new callback doesn't restart the timer.
  const finish = useEffectEvent(onDone);
  useEffect(() => {
    if (!isMade) return;
    const timer = setTimeout(finish, READING_MS);
    return () => clearTimeout(timer);
  }, [isMade]);

  return {
    pending,
    error,
    isMade,
    isRedirected,
    create: (connection: NewConnection, advice = '') =>
      run(
        () => createConnection(orgId, connection),
        ({ health, lastError }) => {
          if (health !== 'error') return onDone();
          // The sentence brings its own full stop, so one at the end is dropped: “Timed out.”
          // doesn't end in two.
          const why = lastError?.replace(/\.$/, '') || 'unknown error';
          setError(`Connected, but the health check failed: ${why}.${advice}`);
          setMade(true);
        },
      ),
    signIn: (start: () => Promise<{ url: string }>) =>
      run(start, ({ url }) => {
        platformConfig.openExternal(url);
        setRedirected(true);
      }),
  };
}
