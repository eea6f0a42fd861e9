/** A tab of a team's settings; for "personal", or without a scope, of the selected workspace's. */
export const settingsHref = (scope: string | undefined, tab: string): string =>
  `/settings?${scope && scope !== 'personal' ? `org=${encodeURIComponent(scope)}&` : ''}tab=${tab}`;
