import { type CSSProperties, useEffect, useState } from 'react';

export const PIECE_LINES = 25;
/** So many pieces fill a view. */
const FIRST = 2;
/** So many come into the page in one frame. The first ones are laid out too, so they come view by view. */
const STEP = 8;
/** So many are replaced at once when the text changes, so that a short one doesn't blink. */
const REPLACED_AT_ONCE = 16;

/**
 * Many lines as few texts, each with its last line break. The browser lays out each for itself, so that a change in one
 * doesn't concern the others.
 */
export function inPieces(lines: string[], size = PIECE_LINES): string[] {
  const pieces: string[] = [];
  for (let i = 0; i < lines.length; i += size) pieces.push(`${lines.slice(i, i + size).join('\n')}\n`);
  return pieces;
}

/** Far from the view a piece is no work at all; until it comes near, its place has about this height in pixels. */
export const outOfView = (height: number): CSSProperties => ({
  contentVisibility: 'auto',
  containIntrinsicHeight: `auto ${height}px`,
});

/** How many line breaks a text has. */
export function rowsOf(text: string): number {
  let count = 0;
  for (let at = text.indexOf('\n'); at !== -1; at = text.indexOf('\n', at + 1)) count++;
  return count;
}

/** The same for lines of this height. */
export const farAway = (piece: string, lineHeight: number) => outOfView(rowsOf(piece) * lineHeight);

/** The width of the longest line in characters of equal width. Those of some scripts take two places. */
export const columnsOf = (text: string, tab = 4): number =>
  text.split('\n').reduce((most, line) => {
    if (line.length * tab <= most) return most;
    const wide = line.replace(/[\x20-\x7e]+/g, '');
    return Math.max(most, line.length + wide.length + (tab - 2) * (wide.split('\t').length - 1));
  }, 0);

/**
 * How many of the pieces may be shown: a few more with each frame, so that long ones never hold up the page. Smaller
 * ones come `together`.
 */
export function useGradually(pieces: readonly unknown[] | undefined, together = 1): number {
  const [shown, setShown] = useState({ pieces, count: FIRST });
  const count = shown.pieces === pieces ? shown.count : shown.pieces && pieces ? REPLACED_AT_ONCE : FIRST;
  if (shown.pieces !== pieces) setShown({ pieces, count });
  const more = pieces !== undefined && count * together < pieces.length;
  useEffect(() => {
    if (!more) return;
    const frame = requestAnimationFrame(() => setShown({ pieces, count: count + (count < STEP ? FIRST : STEP) }));
    return () => cancelAnimationFrame(frame);
  }, [pieces, count, more]);
  return count * together;
}
