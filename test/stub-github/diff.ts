export interface ChangedFile {
  sha: string;
  filename: string;
  previous_filename: string | undefined;
  status: string;
  additions: number;
  deletions: number;
  changes: number;
  patch: string | undefined;
}

const STATUSES: Record<string, string> = { A: 'added', D: 'removed', R: 'renamed', M: 'modified', T: 'changed' };

/** What a range of commits changes, as GitHub lists it: hunks without file headers, and none for a binary file. */
export function changedFiles(git: (...args: string[]) => string, range: string): ChangedFile[] {
  const names = git('diff', '-M', '--name-status', '-z', range).split('\0');
  const patches = git('diff', '-M', '--full-index', range)
    .split(/^diff --git .*\n/m)
    .slice(1);
  return patches.map((text) => {
    const letter = names.shift()![0]!;
    const previous = letter === 'R' ? names.shift() : undefined;
    const patch = /^@@ .*/ms.exec(text)?.[0].replace(/\n$/, '');
    const count = (sign: string) => patch?.split('\n').filter((line) => line[0] === sign).length ?? 0;
    const [additions, deletions] = [count('+'), count('-')];
    // A file that was only renamed has no such line.
    const sha = /^index \w+\.\.(\w+)/m.exec(text)?.[1] ?? '0'.repeat(40);
    const about = { sha, filename: names.shift()!, previous_filename: previous, status: STATUSES[letter]! };
    return { ...about, additions, deletions, changes: additions + deletions, patch };
  });
}

/** The numbers of the new file's lines that a patch shows. */
export const shownLines = (patch = ''): number[] => numbered(patch).flatMap(({ now }) => now ?? []);

/** Each row of a patch with the numbers that it has in the former and in the new file. */
function numbered(patch: string): { text: string; former?: number; now?: number }[] {
  let [former, now] = [0, 0];
  return patch.split('\n').map((text) => {
    const start = /^@@ -(\d+)\S* \+(\d+)/.exec(text);
    if (start) [former, now] = [Number(start[1]), Number(start[2])];
    return {
      text,
      ...(/^[- ]/.test(text) && { former: former++ }),
      ...(/^[+ ]/.test(text) && { now: now++ }),
    };
  });
}

/** The hunk that shows a line, down to that line. */
export function hunkUntil(patch = '', line: number, side: 'LEFT' | 'RIGHT'): string {
  const rows = numbered(patch);
  const end = rows.findIndex((row) => (side === 'LEFT' ? row.former : row.now) === line) + 1;
  const start = rows.slice(0, end).findLastIndex(({ text }) => text.startsWith('@@'));
  return rows
    .slice(Math.max(start, 0), end)
    .map(({ text }) => text)
    .join('\n');
}
