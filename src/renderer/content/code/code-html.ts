export const escapeHtml = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

/** Cuts coloured code at its line breaks. A colour that goes on over the break is closed before and opened after it. */
export function splitHighlightedLines(html: string): string[] {
  const lines: string[] = [];
  const open: string[] = [];
  let line = '';
  for (const [token] of html.matchAll(/<span[^>]*>|<\/span>|\n|[^<\n]+|</g)) {
    if (token === '\n') {
      lines.push(line + '</span>'.repeat(open.length));
      line = open.join('');
      continue;
    }
    if (token.startsWith('<span')) open.push(token);
    else if (token === '</span>') open.pop();
    line += token;
  }
  lines.push(line + '</span>'.repeat(open.length));
  return lines;
}
