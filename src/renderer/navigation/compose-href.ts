/** The link to the dialog for a new session in a workspace; without its id, in the one that the person has chosen. */
export const composeHref = (orgId: string | null | undefined): string =>
  `/dashboard?compose=1${orgId && orgId !== 'personal' ? `&org=${encodeURIComponent(orgId)}` : ''}`;
