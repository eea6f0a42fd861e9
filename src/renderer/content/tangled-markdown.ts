const DEEP = /^[ \t]*(?:>[ \t]*|(?:[-+*]|\d{1,9}[.)])[ \t]+){30}|^[ \t]{100,}(?:[-+*]|\d{1,9}[.)])[ \t]/m;
const LIST_ITEMS = /\n(?=[ \t]*(?:[-+*]|\d{1,9}[.)])[ \t])/;
const MOST_MARKS = 4000;

/**
 * Text that would keep the parser busy for minutes: the time grows with the square of the marks that stay open, and
 * doubles with each level of nesting. Nobody writes so, except to freeze the windows of those who read it.
 */
export function isTangled(source: string): boolean {
  if (DEEP.test(source)) return true;
  if (source.length < MOST_MARKS) return false;
  return source.split(LIST_ITEMS).some((text) => text.replace(/[^*_~[\]`]/g, '').length > MOST_MARKS);
}
