import { useEffect, useState } from 'react';
import { validateAgentScope } from '../../api/rooms';
import { useResource } from '../../lib/resource';

const PAUSE_MS = 300;

/** Why another agent is in the way of a folder, asked once the person pauses typing; "" when none is. */
export function useScopeWarning(roomId: string, scopePath: string): string {
  const path = scopePath.trim();
  const [settled, setSettled] = useState('');
  useEffect(() => {
    const timer = setTimeout(() => setSettled(path), PAUSE_MS);
    return () => clearTimeout(timer);
  }, [path]);
  const { data } = useResource(path && path === settled ? `${roomId} ${path}` : null, () =>
    validateAgentScope(roomId, path),
  );
  return data && !data.ok ? data.error : '';
}
