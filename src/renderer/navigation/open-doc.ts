import { createContext, useContext } from 'react';
import { docPath } from '../../common/docs';
import { TabNavContext } from '../api/tab-nav';

/** Filled for each tab's current page by the host of its doc overlays. Null closes those that are open. */
export const OpenDocContext = createContext<((docId: string | null) => void) | null>(null);

/** Opens a team doc over what the person is reading; from the window's own frame, in a new tab. */
export function useOpenDoc(): (docId: string) => void {
  const openOverlay = useContext(OpenDocContext);
  const nav = useContext(TabNavContext);
  return openOverlay ?? ((docId) => nav?.openTab(docPath(docId)));
}
