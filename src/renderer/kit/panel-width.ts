import { readStored, writeStored } from '../lib/page-storage';

const MIN_WIDTH = 320;
const COMPACT_WIDTH = 380;
/** A panel this close to its large width counts as large. */
const NEARLY = 40;

const OVERLAY = { key: 'plove-right-overlay-width', initial: 480, maxShare: 0.92, largeShare: 0.72, largeFloor: 640 };
const DOCK = { key: 'plove-right-dock-width', initial: 400, maxShare: 0.52, largeShare: 0.42, largeFloor: 400 };
const rulesOf = (dock: boolean) => (dock ? DOCK : OVERLAY);

const maxWidth = (dock: boolean) => Math.max(MIN_WIDTH, Math.round(window.innerWidth * rulesOf(dock).maxShare));

export const clampWidth = (width: number, dock: boolean) =>
  Math.min(maxWidth(dock), Math.max(MIN_WIDTH, Math.round(width)));

/** Where a double-click on the edge leads. */
export function toggledWidth(width: number, dock: boolean): number {
  const { largeFloor, largeShare } = rulesOf(dock);
  const large = Math.min(maxWidth(dock), Math.max(largeFloor, Math.round(window.innerWidth * largeShare)));
  return width < large - NEARLY ? large : COMPACT_WIDTH;
}

/** The width that all right panels of a variant share. */
export function readStoredWidth(dock = false): number {
  const { key, initial } = rulesOf(dock);
  const stored = Number(readStored(key)?.trim() || Number.NaN);
  return Number.isFinite(stored) ? clampWidth(stored, dock) : initial;
}

export const storeWidth = (width: number, dock: boolean) => writeStored(rulesOf(dock).key, String(width));
