const FENCE = /^((?:[ \t>]|(?:[-+*]|\d{1,9}[.)])[ \t])*)(`{3,}(?=[^`\n]*$)|~{3,})[ \t]*(.*)$/gm;

/** Markdown that others can follow: code that was cut off, as by stopping its agent, would take them all into itself. */
export function withClosedCode(markdown: string): string {
  let open: { before: string; fence: string } | null = null;
  for (const [, before = '', fence = '', info] of markdown.matchAll(FENCE)) {
    if (!open) open = { before, fence };
    else if (!info && fence.startsWith(open.fence)) open = null;
  }
  // As deep in lists and quotes as it began.
  return open ? `${markdown}\n${open.before.replace(/[^\s>]/g, ' ')}${open.fence}` : markdown;
}
