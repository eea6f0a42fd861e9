const NESTED =
  /^[ \t]*(?:>[ \t]*|(?:[-+*]|\d{1,9}[.)]|\[\^[^\]\n]+\]:)[ \t]+){30}|^[ \t]{100,}(?:[-+*]|\d{1,9}[.)])[ \t]/m;
/** What may begin or end something other than plain words. */
const MARK =
  /[*~`]+|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])|[[\]<\\&]|www\.|^[ \t]*(?:[-+=>]+|\d{1,9}[.)])|(?<=[-+>.)][ \t])[-+>]/gmu;
const CROWD = 1000;
const MAX_MARKS = 5000;

const PAIRED = /\*+|_+|~+|[[\]]/g;
const MAX_OPEN = 100;
const SPACE = /\s/;
const WORD = /[\p{L}\p{N}]/u;

/** Whether so many emphases or brackets stand open at once. */
function staysOpen(text: string): boolean {
  const open: Record<string, number> = {};
  for (const { 0: mark, index } of text.matchAll(PAIRED)) {
    const kind = mark === ']' ? '[' : mark[0]!;
    const before = text[index - 1] ?? ' ';
    const after = text[index + mark.length] ?? ' ';
    const opens = kind === '[' ? mark === '[' : !SPACE.test(after) && (WORD.test(after) || !WORD.test(before));
    const closes = kind === '[' ? mark === ']' : !SPACE.test(before) && (WORD.test(before) || !WORD.test(after));
    if (opens !== closes) open[kind] = Math.max(0, (open[kind] ?? 0) + (opens ? 1 : -1));
    if (open[kind]! > MAX_OPEN) return true;
  }
  return false;
}

/** What is still longer after cutting is a table of thousands of rows, or a single line. */
const LONGEST = 50_000;

function isCrowded(text: string): boolean {
  if (text.length > LONGEST) return true;
  const marks = text.length > CROWD ? (text.match(MARK)?.length ?? 0) : 0;
  return marks > MAX_MARKS || (marks > CROWD && marks > text.length / 4);
}

/**
 * Text that would keep the parser busy for minutes, or be too deep for it: its time grows with the square of the marks,
 * and doubles with each level of nesting. Nobody writes so, except to freeze the windows of those who read it.
 */
export const isTangled = (source: string): boolean => NESTED.test(source) || staysOpen(source) || isCrowded(source);
