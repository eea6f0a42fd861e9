export interface PatchFile {
  path: string;
  /** The file's part of the patch, with its "diff --git" line. */
  patch: string;
}

/** Cuts a patch at its files. */
export function splitPatch(patch: string): PatchFile[] {
  return patch
    .split(/^(?=diff --git )/m)
    .filter((part) => part.trim())
    .map((part) => ({
      path: /^diff --git a\/(.*?) b\//m.exec(part)?.[1] ?? /^\+\+\+ b\/(.*)$/m.exec(part)?.[1] ?? 'file',
      patch: part,
    }));
}

/** Whether one path is the other, or its end from a folder on. */
export const pathMatches = (diffPath: string, wanted: string): boolean =>
  diffPath === wanted || diffPath.endsWith(`/${wanted}`) || wanted.endsWith(`/${diffPath}`);

/** A path may come shortened: its end counts, but only when no file has the whole name. */
export function filesAt(files: PatchFile[], wanted: string): PatchFile[] {
  const exact = files.filter(({ path }) => path === wanted);
  return exact.length > 0 ? exact : files.filter(({ path }) => pathMatches(path, wanted));
}

/** The part of a patch that is about one file; "" when there is none. */
export const extractFilePatch = (patch: string, path: string): string =>
  (path && filesAt(splitPatch(patch), path)[0]?.patch) || '';

export interface ChangedLines {
  added: number;
  removed: number;
}

/** How many lines a patch adds and takes out. Inside a hunk "---" and "+++" are changed lines, not file names. */
export function changedLines(patch: string): ChangedLines {
  const count = { added: 0, removed: 0 };
  let isInHunk = false;
  for (const line of patch.split('\n')) {
    if (line.startsWith('@@')) isInHunk = true;
    else if (line.startsWith('diff --git ')) isInHunk = false;
    else if (!isInHunk && /^(\+\+\+|---)/.test(line)) continue;
    else if (line.startsWith('+')) count.added++;
    else if (line.startsWith('-')) count.removed++;
  }
  return count;
}
