import { validateAgentScope } from '../../api/rooms';
import { useResource } from '../../lib/resource';
import { useSettled } from '../../lib/use-settled';

const PAUSE_MS = 300;

/** Why another agent is in the way of a folder, asked once the person pauses typing; "" when none is. */
export function useScopeWarning(roomId: string, scopePath: string): string {
  const path = scopePath.trim();
  const settled = useSettled(path, PAUSE_MS);
  const { data } = useResource(path && path === settled ? `${roomId} ${path}` : null, () =>
    validateAgentScope(roomId, path),
  );
  return data && !data.ok ? data.error : '';
}
