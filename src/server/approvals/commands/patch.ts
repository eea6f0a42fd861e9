/** The files that a patch names, in the agent tools' own format or as a unified diff. What it writes there is only text. */
export function readPatch(patch: string): { paths: string[]; deletesFiles: boolean } {
  const isUnified = !/^\*\*\* (Begin Patch|(Add|Update|Delete) File:)/m.test(patch);
  const header = isUnified
    ? /^(?:--- |\+\+\+ |rename (?:from|to) )(?:[ab]\/)?([^\t\n]+)/gm
    : /^[ \t]{0,20}\*\*\* (?:Add|Update|Delete|Move to)(?: File)?: (.+)$/gm;
  const paths = [...patch.matchAll(header)].map(([, path]) => path!.trim());
  return {
    paths: [...new Set(paths)].filter((path) => path !== '/dev/null'),
    deletesFiles: (isUnified ? /^(\+\+\+ \/dev\/null|deleted file mode)/m : /^[ \t]{0,20}\*\*\* Delete File:/m).test(
      patch,
    ),
  };
}
