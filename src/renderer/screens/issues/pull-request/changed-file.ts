import type { PullRequestFile } from '../../../../common/pull-requests';

/** GitHub sends a file's hunks without the header that makes them a patch. */
export function unifiedPatch({ path, status, patch }: PullRequestFile): string {
  if (!patch) return '';
  const before = status === 'added' ? '/dev/null' : `a/${path}`;
  const after = status === 'removed' ? '/dev/null' : `b/${path}`;
  return `diff --git a/${path} b/${path}\n--- ${before}\n+++ ${after}\n${patch}\n`;
}

export function splitPath(path: string): { dir: string; name: string } {
  const cut = path.lastIndexOf('/') + 1;
  return { dir: path.slice(0, cut), name: path.slice(cut) };
}

export function noDiffText({ binary, additions, deletions }: PullRequestFile): string {
  if (binary) return 'Binary file — diff not shown.';
  return additions + deletions === 0 ? 'File without changes' : 'Diff too large to display. Open it on GitHub.';
}

/** The lines of the new version that a diff shows, by their numbers. */
export function shownLines(patch: string): Map<number, string> {
  const lines = new Map<number, string>();
  let next = 0;
  for (const line of patch.split('\n')) {
    const hunk = /^@@ -\S+ \+(\d+)/.exec(line);
    if (hunk) next = Number(hunk[1]);
    else if (line[0] === ' ' || line[0] === '+') lines.set(next++, line.slice(1));
  }
  return lines;
}
