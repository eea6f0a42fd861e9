import { useContext } from 'react';
import { TabNavContext } from '../api/tab-nav';

/** Opens a team doc beside what the person is reading. */
export function useOpenDoc(): (docId: string) => void {
  const nav = useContext(TabNavContext);
  return (docId) => nav?.openTab(`/docs/${encodeURIComponent(docId)}`);
}
