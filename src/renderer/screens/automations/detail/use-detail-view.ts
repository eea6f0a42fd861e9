import { useState } from 'react';
import { useSearchParams } from '../../../api/tab-nav';

const TABS = ['overview', 'runs', 'triggers', 'drafts', 'approvals', 'activity'] as const;
export type DetailTab = (typeof TABS)[number];

interface View {
  tab: DetailTab;
  /** The open run: undefined until one was opened, null once the person closed it. */
  runId?: string | null;
}

/** Which tab shows and which run is open. The address may name both; the person's own choices leave it alone. */
export function useDetailView(latestRunId: string | undefined) {
  const search = useSearchParams();
  const [tab, run] = [search.get('tab'), search.get('run')];
  const linked = (held: View): View => ({ tab: TABS.find((id) => id === tab) ?? held.tab, runId: run || held.runId });
  const [view, setView] = useState(() => linked({ tab: 'overview' }));
  const [link, setLink] = useState({ tab, run });
  if (link.tab !== tab || link.run !== run) {
    setLink({ tab, run });
    setView(linked);
  } else if (view.tab === 'runs' && view.runId === undefined && latestRunId) {
    setView({ tab: 'runs', runId: latestRunId });
  }
  return {
    ...view,
    openTab: (next: DetailTab) => setView((held) => ({ ...held, tab: next })),
    openRun: (runId: string) => setView({ tab: 'runs', runId }),
    toggleRun: (runId: string) => setView((held) => ({ ...held, runId: held.runId === runId ? null : runId })),
  };
}
