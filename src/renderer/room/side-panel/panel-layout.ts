/** How the room's side panel was last laid out; the same in every room. */
import { readStored, readStoredRecord, writeStored } from '../../lib/page-storage';

export type PanelSectionId = 'spaces' | 'agents' | 'dms';

/** The tabs that the panel has on a narrow screen. */
export const MOBILE_NAV_TABS: readonly { value: PanelSectionId; label: string }[] = [
  { value: 'spaces', label: 'Spaces' },
  { value: 'agents', label: 'Agents' },
  { value: 'dms', label: 'DMs' },
];

const SECTIONS_KEY = 'plove-panel-sections';

/** Which sections are folded. */
export const readCollapsed = (): Record<string, unknown> => readStoredRecord(SECTIONS_KEY) ?? {};

export const writeCollapsed = (id: PanelSectionId, collapsed: boolean): void =>
  writeStored(SECTIONS_KEY, JSON.stringify({ ...readCollapsed(), [id]: collapsed }));

export const WIDTH_KEY = 'plove-agent-sidebar-width';
const DEFAULT_WIDTH = 260;
const MIN_WIDTH = 200;
const MAX_WIDTH = 420;
/** Of the folded panel. */
export const RAIL_WIDTH = 40;

export const clampWidth = (width: number): number => Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, Math.round(width)));

export function readStoredWidth(): number {
  const stored = readStored(WIDTH_KEY);
  const width = stored ? Number(stored) : Number.NaN;
  return Number.isFinite(width) ? clampWidth(width) : DEFAULT_WIDTH;
}

/** Whether the panel is folded to its rail: "1" or "0". */
export const COLLAPSED_KEY = 'plove-agent-sidebar-collapsed';
export const readStoredCollapsed = (): boolean => readStored(COLLAPSED_KEY) === '1';

/** Whether the batches of issues under the panel are unfolded: "1" or "0". */
export const EXPANDED_KEY = 'plove-orchestration-batches-expanded';
export const readStoredExpanded = (): boolean => readStored(EXPANDED_KEY) === '1';

/** With more rooms than these the switcher offers a search. */
export const SEARCH_THRESHOLD = 6;
