/** Code up to its end, an escaped sign, or numbers in brackets that are no link, with the blank before them. */
const CODE_OR_CITATION =
  /^ {0,3}(~{3,})[\s\S]*?(?:^ {0,3}\1|(?![\s\S]))|(`{3,})[\s\S]*?(?:\2|(?![\s\S]))|(`{1,2})[^\n]*?\3|\\.|( ?)\[(\d+(?: ?, ?\d+)*)\](?![(:]\S)/gm;

/** The text without the citations that name none of its sources, and the numbers of the others as they first come. */
export function checkCitations(text: string, sourceCount: number): { content: string; citations: number[] } {
  const cited = new Set<number>();
  const content = text.replace(CODE_OR_CITATION, (whole, _tildes, _fence, _ticks, blank?: string, list?: string) => {
    if (list === undefined) return whole;
    const numbers = list
      .split(',')
      .map(Number)
      .filter((n) => n >= 1 && n <= sourceCount);
    for (const n of numbers) cited.add(n);
    return numbers.length > 0 ? blank + numbers.map((n) => `[${n}]`).join('') : '';
  });
  return { content: content.trim(), citations: [...cited] };
}
