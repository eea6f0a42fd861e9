import { BETWEEN_ROWS } from './use-undrawn-words';

const UNSEEN = 'script, style, svg, [data-find-skip], [inert]';

/**
 * Reads the words of rows that aren't laid out. Where elements of a class part a text or hide it is looked up once, on
 * the first row that has one: `layOut` shows it for that.
 */
export function createRowReader(layOut: () => void): (row: Element) => string {
  /** The computed display by class, and by what the element around it does to it; empty for what can't be seen. */
  const displays = new Map<string, string>();
  const displayOf = (element: HTMLElement, around: string): string => {
    const { localName, className, hidden } = element;
    const sign = `${around} ${localName} ${hidden} ${className}`;
    let display = displays.get(sign);
    if (display === undefined) {
      layOut();
      display = element.checkVisibility({ visibilityProperty: true }) ? getComputedStyle(element).display : '';
      displays.set(sign, display);
    }
    return display;
  };
  const read = (element: Element, around: string): string => {
    let words = '';
    for (const child of element.childNodes) {
      if (child instanceof Text) words += child.data;
      if (!(child instanceof HTMLElement) || child.matches(UNSEEN)) continue;
      const display = displayOf(child, around);
      if (!display) continue;
      const edge = child.localName !== 'br' && /^(inline|contents|ruby)/.test(display) ? '' : BETWEEN_ROWS;
      words += edge + read(child, display) + edge;
    }
    return words;
  };
  return (row) => read(row, 'block');
}
