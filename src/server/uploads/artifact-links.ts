const OWN_PATH = String.raw`(?:/opt/cursor/|\./)?artifacts/`;
/** An address in the text that means a file of the agent's own folder: a Markdown link's or a media tag's. Or code. */
const OWN_FILE_OR_CODE = new RegExp(
  [
    '```[^]*?```|`[^`\\n]+`',
    // Looking back over any number of blanks, at each of them, would hold the server up on a text full of them.
    String.raw`(?<=\]\(\s?<)${OWN_PATH}[^<>\n]+`,
    String.raw`(?<=\]\(\s?)${OWN_PATH}(?:[^()\s]|\([^()\s]*\))+`,
    String.raw`(?<=\bsrc=")${OWN_PATH}[^"\n]+`,
    String.raw`(?<=\bsrc=')${OWN_PATH}[^'\n]+`,
  ].join('|'),
  'g',
);

/** Points the links to the agent's own files to their copies, as far as `urlOf` knows one. */
export const withArtifactLinks = (text: string, urlOf: (path: string) => string | undefined): string =>
  text.replace(OWN_FILE_OR_CODE, (found) =>
    found.startsWith('`') ? found : (urlOf(decoded(found.replace(/^.*?artifacts\//, ''))) ?? found),
  );

export function linkedFiles(replies: string[]): Set<string> {
  const paths = new Set<string>();
  for (const reply of replies) withArtifactLinks(reply, (path) => void paths.add(path));
  return paths;
}

/** What can't be read that way stands as it is. */
export function decoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
