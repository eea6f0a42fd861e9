import { fetchMailStatus } from '../../api/invites';
import { useResource } from '../../lib/resource';

/** One lookup for the window: it changes only with the server's settings. */
let lookup: Promise<boolean> | undefined;

function mailEnabled(): Promise<boolean> {
  lookup ??= fetchMailStatus().then(
    ({ enabled }) => enabled,
    () => false,
  );
  return lookup;
}

/** Whether the server can send e-mail; null until that is known. */
export const useMailEnabled = (): boolean | null => useResource('mail', mailEnabled).data;
