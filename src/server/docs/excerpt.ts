const EXCERPT_LENGTH = 600;

/** The start of a text for a card: whole blocks, or whole lines or words where the first block is too long. */
export function excerptOf(content: string): string {
  const text = content.trim();
  if (text.length <= EXCERPT_LENGTH) return text;
  const head = text.slice(0, EXCERPT_LENGTH);
  const cut = ['\n\n', '\n', ' '].map((gap) => head.lastIndexOf(gap)).find((at) => at > EXCERPT_LENGTH / 4);
  const excerpt = head.slice(0, cut);
  // Half a diagram can't be drawn, so a block of code that was cut goes.
  const fences = [...excerpt.matchAll(/^ {0,3}(?:```|~~~)/gm)];
  return excerpt.slice(0, fences.length % 2 === 1 ? fences.at(-1)!.index : undefined).trimEnd();
}
