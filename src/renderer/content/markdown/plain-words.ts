/** Markdown without its marks, near enough to what is drawn for words to be found. */
export const plainText = (markdown: string) =>
  markdown
    .replace(/!?\[([^[\]\n]*)\]\([^()\n]*\)/g, '$1')
    .replace(/^[ \t]*(?:```.*|#{1,6} |> ?|[-*+] )/gm, '')
    .replace(/\*\*|`/g, '');
