/** The beginning of a text, without half a character at its end. */
export const beginning = (text: string, max: number) => text.slice(0, max).replace(/[\ud800-\udbff]$/, '');

/** A text on one line of at most that length. */
export function shorten(text: string, max: number): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > max ? `${beginning(line, max - 1)}…` : line;
}
