export const AFTER_RUN_NOTE = "Notify people in-app or on Slack, and post a Ardix message in a room's Space.";

/** "gmail, linear" as a list. */
export const parseToolScopes = (text: string): string[] => text.split(',').flatMap((scope) => scope.trim() || []);
