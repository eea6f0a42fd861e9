/**
 * Answers the zone name that the runtime resolves, or UTC for an empty one.
 */
export const localTimeZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';
