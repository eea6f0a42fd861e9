export const TABS = [
  { id: 'overview', label: 'Overview' },
  { id: 'memories', label: 'Workspace & repos' },
  { id: 'learned', label: 'Learned' },
  { id: 'graph', label: 'Graph' },
  { id: 'mine', label: 'My memory' },
  { id: 'activity', label: 'Activity' },
  { id: 'settings', label: 'Settings' },
] as const;

export type KnowledgeTab = (typeof TABS)[number]['id'];

/** The tab that an address asks for. */
export function tabOf(search: URLSearchParams): KnowledgeTab {
  const asked = search.get('tab') === 'proposals' ? 'learned' : search.get('tab');
  return TABS.find(({ id }) => id === asked)?.id ?? (search.get('memory') ? 'memories' : 'overview');
}
