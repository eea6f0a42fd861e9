export interface SettingsAddress {
  /** Null leaves the open tab. */
  tab: string | null;
  /** How a flow at GitHub ended. */
  outcome: { error?: string; notice?: string } | null;
  /** The query to put in place of this one, so that a reload doesn't repeat the outcome; null when it can stay. */
  rewritten: string | null;
}

function githubOutcome(github: string | null, message: string | null): SettingsAddress['outcome'] {
  if (github === 'connected') return { notice: 'GitHub connected for this workspace' };
  if (github === 'app') return { notice: 'Nuvra GitHub App installed for this workspace' };
  return github === 'error' ? { error: message || 'GitHub connect failed' } : null;
}

export function readSettingsAddress(search: URLSearchParams): SettingsAddress {
  const [named, github] = [search.get('org'), search.get('github')];
  const org = named && named !== 'personal' ? named : null;
  const tab = github ? 'github' : search.get('tab') || (named ? 'github' : null);
  const tidy = tab && (github || named) ? String(new URLSearchParams({ tab, ...(org && { org }) })) : null;
  return {
    tab,
    outcome: githubOutcome(github, search.get('message')),
    rewritten: tidy === String(search) ? null : tidy,
  };
}
