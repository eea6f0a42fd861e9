import { query } from '../api/request';
import { ownInWindow, remember } from '../lib/window-memory';

const keyOf = (orgId: string) => `nuvra:askThread:${orgId}`;

/** Which conversation of that workspace this window has open; null for a new one. */
export const rememberThread = (orgId: string, threadId: string | null): void =>
  remember(keyOf(orgId), threadId ?? undefined);

/** Leads back to that one. */
export function askHref(orgId: string): string {
  const thread = ownInWindow(keyOf(orgId));
  return thread ? `/ask${query({ org: orgId, thread })}` : '/ask';
}
