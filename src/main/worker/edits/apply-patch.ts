import { linesOf } from './text-lines';

interface Hunk {
  /** Where the old and the new lines begin, from 0. Some tools leave it out. */
  at?: { old: number; new: number };
  old: string[];
  new: string[];
}

const HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

/** A range without lines names the line before it. */
const startOf = (line: string, count = '1') => Number(line) - (count === '0' ? 0 : 1);

function readHunk(text: string): Hunk {
  const header = HEADER.exec(text);
  const hunk: Hunk = { old: [], new: [] };
  if (header) hunk.at = { old: startOf(header[1]!, header[2]), new: startOf(header[3]!, header[4]) };
  let sides: string[][] = [];
  for (const line of linesOf(text.endsWith('\n') ? text : `${text}\n`).slice(header ? 1 : 0)) {
    if (line.startsWith('\\')) {
      // "No newline at end of file" speaks of the line above.
      for (const side of sides) side.push(side.pop()!.slice(0, -1));
      continue;
    }
    sides = line.startsWith('-') ? [hunk.old] : line.startsWith('+') ? [hunk.new] : [hunk.old, hunk.new];
    for (const side of sides) side.push(line.slice(1));
  }
  return hunk;
}

/** Of a patch of one file. What stands above the first hunk only names the file. */
function readHunks(patch: string): Hunk[] {
  const [start, ...hunks] = patch.split(/^(?=@@ -\d)/m);
  if (start?.startsWith('@@ -')) hunks.unshift(start);
  return (hunks.length > 0 ? hunks : [patch]).map(readHunk);
}

/** Where the lines stand: at their place, or else wherever they occur just once. -1 for nowhere. */
function find(lines: string[], wanted: string[], place = -1): number {
  const isAt = (at: number) =>
    at >= 0 && at + wanted.length <= lines.length && wanted.every((line, n) => lines[at + n] === line);
  if (isAt(place)) return place;
  if (wanted.length === 0) return -1;
  const places = [...lines.keys()].filter(isAt);
  return places.length === 1 ? places[0]! : -1;
}

/** The changed lines alone. What stands around them may have been changed by a patch that was applied side by side. */
function withoutContext({ old, new: now }: Hunk): Hunk {
  let above = 0;
  while (above < old.length && above < now.length && old[above] === now[above]) above++;
  let below = 0;
  const most = Math.min(old.length, now.length) - above;
  while (below < most && old.at(-1 - below) === now.at(-1 - below)) below++;
  return { old: old.slice(above, old.length - below), new: now.slice(above, now.length - below) };
}

/**
 * The text after a change, given the one before, or the other way round. Null where the patch doesn't fit. `isLoose`
 * asks for the changed lines alone, which then must be the only ones of their kind.
 */
export function applyPatch(text: string, patch: string, direction: 'forward' | 'back', isLoose = false): string | null {
  const [from, to] = direction === 'forward' ? (['old', 'new'] as const) : (['new', 'old'] as const);
  const lines = linesOf(text);
  // From the end, so that what is above stays in its place.
  for (const whole of readHunks(patch).reverse()) {
    const hunk = isLoose ? withoutContext(whole) : whole;
    const at = find(lines, hunk[from], hunk.at?.[from]);
    if (at === -1) return null;
    lines.splice(at, hunk[from].length, ...hunk[to]);
  }
  return lines.join('');
}

/**
 * The patch with the blanks that its lines begin with in the text before it: some tools leave out those that all of them
 * have in common. Null where none are missing, or where its lines don't stand in their place.
 */
export function withIndentation(before: string, patch: string): string | null {
  const lines = before.split('\n');
  const patchLines = patch.split('\n');
  const start = patchLines.findIndex((line) => HEADER.test(line));
  let at = 0;
  let missing = '';
  for (const [index, line] of patchLines.entries()) {
    const header = HEADER.exec(line);
    if (header) at = startOf(header[1]!, header[2]);
    if (index <= start || header || !/^[ -]/.test(line)) continue;
    const whole = lines[at++] ?? '';
    const blanks = whole.slice(0, Math.max(0, whole.length - line.length + 1));
    if (blanks.trim() || blanks + line.slice(1) !== whole) return null;
    if (whole.trim()) missing ||= blanks;
    patchLines[index] = line[0] + whole;
  }
  if (start === -1 || !missing) return null;
  return patchLines
    .map((line, index) => (index > start && /^\+./.test(line) ? `+${missing}${line.slice(1)}` : line))
    .join('\n');
}
