/** Where the rows of a long list are, whether drawn or not. All by index, so that it costs the same for any length. */

/** The elements that stand for the list's parts, in their order: those in a list, or the bodies of a table. */
export const elementsIn = (list: Element): HTMLCollection =>
  list instanceof HTMLTableElement ? list.tBodies : list.children;

export interface KeyedRow {
  key: string;
}

export interface RowPlaces<Row extends KeyedRow = KeyedRow> {
  rows: Row[];
  indexOf: ReadonlyMap<string, number>;
  /** The known or supposed heights of the rows above each index; one longer than the rows. */
  above: Float64Array;
}

/** `heights` holds what is known from drawing, and takes in what is supposed of the others. */
export function placeRows<Row extends KeyedRow>(
  rows: Row[],
  heights: Map<string, number>,
  heightOf: (row: Row) => number,
): RowPlaces<Row> {
  const indexOf = new Map<string, number>();
  const above = new Float64Array(rows.length + 1);
  rows.forEach((row, index) => {
    indexOf.set(row.key, index);
    const height = heights.get(row.key) ?? heightOf(row);
    heights.set(row.key, height);
    above[index + 1] = above[index]! + height;
  });
  return { rows, indexOf, above };
}

/** Neighbouring rows that aren't drawn, `to` not included. */
export interface Gap {
  from: number;
  to: number;
}

/** What stands in the list: a drawn row, or a gap. */
export type Part<Row> = { row: Row; gap?: undefined } | { gap: Gap; row?: undefined };

export function partsOf<Row extends KeyedRow>(
  { rows, indexOf }: RowPlaces<Row>,
  drawn: ReadonlySet<string>,
): Part<Row>[] {
  const indexes = [...drawn].flatMap((key) => indexOf.get(key) ?? []).sort((a, b) => a - b);
  const parts: Part<Row>[] = [];
  let next = 0;
  for (const index of [...indexes, rows.length]) {
    if (index > next) parts.push({ gap: { from: next, to: index } });
    if (index < rows.length) parts.push({ row: rows[index]! });
    next = index + 1;
  }
  return parts;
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
