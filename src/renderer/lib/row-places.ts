/** Where the rows of a long list are, whether drawn or not. All by index, so that it costs the same for any length. */

/** The elements that stand for the list's parts, in their order: those in a list, or the bodies of a table. */
export const elementsIn = (list: Element): HTMLCollection =>
  list instanceof HTMLTableElement ? list.tBodies : list.children;

export interface KeyedRow {
  key: string;
}

export interface RowPlaces<Row extends KeyedRow = KeyedRow> {
  rows: Row[];
  heights: Map<string, number>;
  /** The known or supposed heights of the rows above each index; one longer than the rows. */
  above: Float64Array;
}

/**
 * `heights` holds what is known from drawing, and takes in what is supposed of the others. Rows that the list began with
 * before are still where they were.
 */
export function placeRows<Row extends KeyedRow>(
  rows: Row[],
  heights: Map<string, number>,
  heightOf: (row: Row) => number,
  former?: RowPlaces<Row>,
): RowPlaces<Row> {
  const above = new Float64Array(rows.length + 1);
  const placed = former?.heights === heights ? former.rows : [];
  let index = 0;
  while (index < rows.length && (rows[index] === placed[index] || rows[index]!.key === placed[index]?.key)) index++;
  if (former) above.set(former.above.subarray(0, index + 1));
  for (; index < rows.length; index++) {
    const row = rows[index]!;
    const height = heights.get(row.key) ?? heightOf(row);
    heights.set(row.key, height);
    above[index + 1] = above[index]! + height;
  }
  return { rows, heights, above };
}

/** Neighbouring rows that aren't drawn, `to` not included. */
export interface Gap {
  from: number;
  to: number;
}

/** What stands in the list: a drawn row, or a gap. */
export type Part<Row> = { row: Row; gap?: undefined } | { gap: Gap; row?: undefined };

export function partsOf<Row extends KeyedRow>({ rows }: RowPlaces<Row>, drawn: ReadonlySet<string>): Part<Row>[] {
  const parts: Part<Row>[] = [];
  let end = rows.length;
  // From the end, where a reader mostly is.
  for (let index = rows.length - 1, left = drawn.size; index >= 0 && left > 0; index--) {
    const row = rows[index]!;
    if (!drawn.has(row.key)) continue;
    if (index + 1 < end) parts.push({ gap: { from: index + 1, to: end } });
    parts.push({ row });
    end = index;
    left--;
  }
  if (end > 0) parts.push({ gap: { from: 0, to: end } });
  return parts.reverse();
}

/** The rows of a gap that lie between two heights, counted from the gap's own top. */
export function rowsBetween({ above }: RowPlaces, { from, to }: Gap, top: number, bottom: number): Gap {
  const start = above[from]!;
  /** The first index from which on more than `height` stands above the row's end. */
  const firstBelow = (height: number) => {
    let low = from;
    let high = to;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (above[middle + 1]! - start <= height) low = middle + 1;
      else high = middle;
    }
    return low;
  };
  return { from: firstBelow(top), to: Math.min(to, firstBelow(bottom) + 1) };
}
