/**
 * Encodes the id, so a slash in it can't split the path.
 */
export const automationHref = (id: string): string => `/automations/${encodeURIComponent(id)}`;
