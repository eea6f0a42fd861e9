export interface PatchFile {
  path: string;
  /** The file's part of the patch, with its "diff --git" line. */
  patch: string;
}

const ESCAPES: Record<string, string> = { a: '\x07', b: '\b', t: '\t', n: '\n', v: '\v', f: '\f', r: '\r' };

/** Git puts an unusual name in quotes, with C's escapes and its bytes in octal. */
function unquote(name: string): string {
  if (!/^".*"$/.test(name)) return name;
  return name.slice(1, -1).replace(/((?:\\[0-7]{3})+)|\\(.)/g, (_, octal: string | undefined, letter: string) => {
    if (!octal) return ESCAPES[letter] ?? letter;
    const bytes = octal.slice(1).split('\\');
    return new TextDecoder().decode(Uint8Array.from(bytes, (byte) => Number.parseInt(byte, 8)));
  });
}

/** The name that a part's file has after the change. */
function patchPath(part: string): string {
  const header = part.split(/^@@/m, 1)[0]!;
  const moved = /^(?:rename|copy) to (.+)$/m.exec(header)?.[1];
  if (moved) return unquote(moved);
  // A name may hold " b/" itself, so the line is first read as one name twice.
  const name =
    /^diff --git a\/(.+) (b\/\1)$/m.exec(header)?.[2] ??
    /^diff --git .*? ("b\/.*"|b\/.*)$/m.exec(header)?.[1] ??
    /^\+\+\+ ("?b\/[^\t\n]*)/m.exec(header)?.[1];
  return name ? unquote(name).slice(2) : 'file';
}

/** Cuts a patch at its files. */
export function splitPatch(patch: string): PatchFile[] {
  return patch
    .split(/^(?=diff --git )/m)
    .filter((part) => part.trim())
    .map((part) => ({ path: patchPath(part), patch: part }));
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
