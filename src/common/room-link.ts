/** The links that lead into a room. */

const ID = /^[\w-]{1,100}$/;

/** A room's address in the app, with `ping` alone of its query; null for any other text. */
export function roomLinkPath(href: string | null): string | null {
  const [, id = '', query] = /^\/room\/([^/?#]+)\/?(?:\?([^#]*))?(?:#.*)?$/.exec(href ?? '') ?? [];
  if (!ID.test(id)) return null;
  const ping = new URLSearchParams(query).get('ping') ?? '';
  return ID.test(ping) ? `/room/${id}?ping=${ping}` : `/room/${id}`;
}

/** Leads to where a message was written. */
export const messageHref = (roomId: string, messageId: string): string => `/room/${roomId}?message=${messageId}`;

/** Leads to an agent's chat. */
export const agentHref = (roomId: string, agentId: string): string => `/room/${roomId}?agent=${agentId}`;

/** Leads to what somebody has written to the person alone. */
export const dmHref = (orgId: string, peerId: string): string => `/dashboard?org=${orgId}&dm=${peerId}`;
