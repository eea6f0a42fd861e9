import { readStoredRecord } from '../../lib/page-storage';

export interface SidebarState {
  /** Of the expanded sidebar, in pixels. */
  width: number;
  collapsed: boolean;
}

export const SIDEBAR_KEY = 'plove.desktop.sidebar';
export const DEFAULT_WIDTH = 240;
export const COLLAPSED_WIDTH = 60;
export const MIN_WIDTH = 200;
export const MAX_WIDTH = 360;

/** The widths that a person can drag to. */
export const clampWidth = (width: number) => Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, width));

export function readSidebar(): SidebarState {
  const stored = readStoredRecord(SIDEBAR_KEY);
  if (typeof stored?.width === 'number') return { width: stored.width, collapsed: Boolean(stored.collapsed) };
  return { width: DEFAULT_WIDTH, collapsed: false };
}
