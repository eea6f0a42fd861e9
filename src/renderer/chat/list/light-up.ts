/** As `styles.css` names it. */
const LIT = 'lit-words';
const LIT_MS = 8000;

let timer: ReturnType<typeof setTimeout> | undefined;

/** The words as they stand within an element, whatever marks and blanks are between them. */
export function rangeOf(element: Element, words: string): Range | null {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  let letters = '';
  const places: [node: Node, offset: number][] = [];
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    for (const { 0: letter, index } of (node.nodeValue ?? '').matchAll(/[\p{L}\p{N}]/gu)) {
      const small = letter.toLowerCase();
      letters += small;
      for (let unit = 0; unit < small.length; unit++) places.push([node, index]);
    }
  }
  const sought = words.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '');
  const at = sought ? letters.indexOf(sought) : -1;
  if (at < 0) return null;
  const range = document.createRange();
  range.setStart(...places[at]!);
  const [last, offset] = places[at + sought.length - 1]!;
  range.setEnd(last, offset + String.fromCodePoint(last.nodeValue!.codePointAt(offset)!).length);
  return range;
}

/** Marks these words for a while, or the whole element where they don't stand in it. */
export function lightUp(element: Element | null | undefined, words: string): void {
  if (!element) return;
  const range = rangeOf(element, words);
  if (!range || !CSS.highlights) {
    const backgroundColor = ['var(--color-accent-line)', 'transparent'];
    element.animate?.({ backgroundColor }, { duration: 1600, easing: 'ease-out' });
    return;
  }
  CSS.highlights.set(LIT, new Highlight(range));
  clearTimeout(timer);
  timer = setTimeout(() => CSS.highlights.delete(LIT), LIT_MS);
}
