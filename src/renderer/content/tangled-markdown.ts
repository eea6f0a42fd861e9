const NESTED = /^[ \t]*(?:>[ \t]*|(?:[-+*]|\d{1,9}[.)])[ \t]+){30}|^[ \t]{100,}(?:[-+*]|\d{1,9}[.)])[ \t]/m;
const MARK = /\*+|_+|~+|[[\]]/g;
const MOST_OPEN = 100;
const MOST_ENTITIES = 2000;

/** Whether so many emphases or brackets stand open at once. */
function staysOpen(text: string): boolean {
  const open: Record<string, number> = {};
  for (const { 0: mark, index } of text.matchAll(MARK)) {
    const kind = mark === ']' ? '[' : mark[0]!;
    const opens = mark === '[' || (mark !== ']' && /\S/.test(text[index + mark.length] ?? ''));
    const closes = mark === ']' || (mark !== '[' && /\S/.test(text[index - 1] ?? ''));
    if (opens !== closes) open[kind] = Math.max(0, (open[kind] ?? 0) + (opens ? 1 : -1));
    if (open[kind]! > MOST_OPEN) return true;
  }
  return false;
}

/**
 * Text that would keep the parser busy for minutes: its time grows with the square of the marks that stay open, and
 * doubles with each level of nesting. Nobody writes so, except to freeze the windows of those who read it.
 */
export function isTangled(source: string): boolean {
  return NESTED.test(source) || staysOpen(source) || source.split('&').length > MOST_ENTITIES;
}
