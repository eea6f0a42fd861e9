/** The lines [from, to) of the old text became the lines [newFrom, newTo) of the new one. */
export interface LineChange {
  from: number;
  to: number;
  newFrom: number;
  newTo: number;
}

/** How many differences are told apart between two places that are known to match. With more, all in between changed. */
const MAX_DIFFERENCES = 400;

/**
 * What changed between two texts, given as lines. Lines that occur once in both are matched first, as a person would,
 * so that braces and blank lines can't pair up across blocks; the rest is compared between them. After `maxSteps`, all
 * that is left changed.
 */
export function diffLines(old: string[], now: string[], maxSteps = Infinity): LineChange[] {
  const changes: LineChange[] = [];
  let steps = 0;
  const open: LineChange[] = [{ from: 0, to: old.length, newFrom: 0, newTo: now.length }];
  for (let range = open.pop(); range; range = open.pop()) {
    let { from, to, newFrom, newTo } = range;
    while (from < to && newFrom < newTo && old[from] === now[newFrom]) {
      from++;
      newFrom++;
    }
    while (from < to && newFrom < newTo && old[to - 1] === now[newTo - 1]) {
      to--;
      newTo--;
    }
    if (from === to && newFrom === newTo) continue;
    const rest = { from, to, newFrom, newTo };
    const lines = to - from + (newTo - newFrom);
    // One for each line, and for lines that occur more than once those of the search, which are shorter.
    steps += lines + Math.min(lines, MAX_DIFFERENCES) ** 2 / 16;
    const isCompared = from < to && newFrom < newTo && steps <= maxSteps;
    const matches = isCompared ? (uniqueMatches(old, now, rest) ?? commonLines(old, now, rest)) : [];
    if (matches.length === 0) {
      changes.push(rest);
      continue;
    }
    // The stack turns them round, so the last one goes first.
    for (const [line, newLine] of matches.reverse()) {
      if (line + 1 < to || newLine + 1 < newTo) open.push({ from: line + 1, to, newFrom: newLine + 1, newTo });
      to = line;
      newTo = newLine;
    }
    open.push({ from, to, newFrom, newTo });
  }
  return joined(changes);
}

/** Ranges that touch are one change. */
function joined(changes: LineChange[]): LineChange[] {
  const result: LineChange[] = [];
  for (const change of changes) {
    const last = result.at(-1);
    if (last?.to === change.from && last.newTo === change.newFrom) {
      last.to = change.to;
      last.newTo = change.newTo;
    } else result.push(change);
  }
  return result;
}

type Match = [line: number, newLine: number];

const NOWHERE = -1;
const TWICE = -2;

/**
 * The longest row of lines that occur once on each side, in the same order on both. Undefined when only others are on both
 * sides.
 */
function uniqueMatches(old: string[], now: string[], { from, to, newFrom, newTo }: LineChange): Match[] | undefined {
  const places = new Map<string, number>();
  for (let line = from; line < to; line++) places.set(old[line]!, places.has(old[line]!) ? TWICE : line);
  const newPlaces = new Int32Array(to - from).fill(NOWHERE);
  let isShared = false;
  for (let newLine = newFrom; newLine < newTo; newLine++) {
    const line = places.get(now[newLine]!);
    if (line === undefined) continue;
    isShared = true;
    if (line !== TWICE) newPlaces[line - from] = newPlaces[line - from] === NOWHERE ? newLine : TWICE;
  }
  const unique: Match[] = [];
  for (const [at, newLine] of newPlaces.entries()) if (newLine >= 0) unique.push([from + at, newLine]);
  if (unique.length === 0) return isShared ? undefined : [];

  // Patience sorting: each pile's top is the lowest end of a row of that length.
  const tops: number[] = [];
  const before: number[] = [];
  for (const [at, [, newLine]] of unique.entries()) {
    let low = 0;
    let high = tops.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (unique[tops[middle]!]![1] < newLine) low = middle + 1;
      else high = middle;
    }
    before[at] = low > 0 ? tops[low - 1]! : -1;
    tops[low] = at;
  }
  const row: Match[] = [];
  for (let at = tops.at(-1)!; at >= 0; at = before[at]!) row.push(unique[at]!);
  return row.reverse();
}

/** The longest common row of lines (Myers' greedy search); none when it would take too many steps. */
function commonLines(old: string[], now: string[], { from, to, newFrom, newTo }: LineChange): Match[] {
  const length = to - from;
  const newLength = newTo - newFrom;
  const most = Math.min(MAX_DIFFERENCES, length + newLength);
  /** The furthest old line on each diagonal (old line minus new line), and what it was before each difference. */
  const furthest = new Int32Array(2 * most + 3);
  const earlier: Int32Array[] = [];
  const centre = most + 1;
  /** Whether the way to a diagonal comes from the one above: by an added line. */
  const isAdded = (reached: Int32Array, diagonal: number, count: number) =>
    diagonal === -count || (diagonal !== count && reached[centre + diagonal - 1]! < reached[centre + diagonal + 1]!);

  for (let count = 0; count <= most; count++) {
    earlier.push(furthest.slice());
    for (let diagonal = -count; diagonal <= count; diagonal += 2) {
      let line = isAdded(furthest, diagonal, count)
        ? furthest[centre + diagonal + 1]!
        : furthest[centre + diagonal - 1]! + 1;
      while (line < length && line - diagonal < newLength && old[from + line] === now[newFrom + line - diagonal])
        line++;
      furthest[centre + diagonal] = line;
      if (line < length || line - diagonal < newLength) continue;

      const row: Match[] = [];
      for (let at = diagonal; count >= 0; count--) {
        const reached = earlier[count]!;
        const last = count === 0 ? 0 : at + (isAdded(reached, at, count) ? 1 : -1);
        const start = count === 0 ? 0 : reached[centre + last]! + (last < at ? 1 : 0);
        while (line > start) {
          line--;
          row.push([from + line, newFrom + line - at]);
        }
        line = start - (last < at ? 1 : 0);
        at = last;
      }
      return row.reverse();
    }
  }
  return [];
}
