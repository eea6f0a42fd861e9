/** Stands where a hunk would begin, so that whoever draws the patch shows it, and no file's text reads like it. */
const CUT = '\n@@ -0,0 +0,0 @@ The rest of this file is too long to show here.\n';
/** With less a file would hardly show more than its name. */
const MIN_SHARE = 1000;

export const isCut = (patch: string): boolean => patch.includes(CUT);

/**
 * A patch of at most that length. Its longest files are shortened first, down to the same length, so that none of them
 * takes the room of the others.
 */
export function cutPatch(patch: string, max: number): string {
  if (patch.length <= max) return patch;
  const files = patch.split(/^(?=diff --)/m);
  let longer = files.length;
  let room = max;
  for (const { length } of files.toSorted((a, b) => a.length - b.length)) {
    if (length * longer > room) break;
    room -= length;
    longer--;
  }
  const share = Math.max(Math.floor(room / longer), MIN_SHARE);
  // What doesn't divide goes to the first.
  let spare = room % longer;
  const shown = files.map((file) => {
    if (file.length <= share) return file;
    const own = share + spare;
    const text = file.length <= own ? file : file.slice(0, own - CUT.length).replace(/[\ud800-\udbff]$/, '…') + CUT;
    spare -= text.length - share;
    return text;
  });
  return shown.join('').slice(0, max);
}
