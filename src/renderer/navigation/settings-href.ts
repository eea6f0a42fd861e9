/** A tab of the settings, of the given workspace or else of the selected one. */
export const settingsHref = (tab: 'keys' | 'github', orgId?: string): string =>
  `/settings?${orgId ? `org=${encodeURIComponent(orgId)}&` : ''}tab=${tab}`;
