import { type KeyboardEvent, type MouseEvent, type ReactNode, useRef } from 'react';
import { ScrollBox } from '../../../kit/scroll-box';

/** A removed line has no number in the new version. */
const NUMBERS = '.diff-line:not(.del) > i[data-n]';
const STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

const lineOf = (number?: Element | null) => Number(number?.getAttribute('data-n'));

/** Scrolls a diff whose lines take comments: by a click on a number, or by the arrow keys and Enter. */
export function CommentableLines({ onChoose, children }: { onChoose: (line: number) => void; children: ReactNode }) {
  const marked = useRef<Element>(undefined);
  const choose = (number?: Element | null) => lineOf(number) > 0 && onChoose(lineOf(number));

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    if (event.key === 'Enter' && marked.current?.isConnected) {
      // Or the key would be typed into the comment.
      event.preventDefault();
      choose(marked.current);
    }
    const step = STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    const view = event.currentTarget.getBoundingClientRect();
    const numbers = [...event.currentTarget.querySelectorAll(NUMBERS)].filter((number) => lineOf(number) > 0);
    const isInView = (number: Element) => {
      const { top, bottom } = number.getBoundingClientRect();
      return bottom > view.top && top < view.bottom;
    };
    // After a scroll by other means it starts again at what is seen.
    const from = marked.current && isInView(marked.current) ? numbers.indexOf(marked.current) : -1;
    const next = from < 0 ? numbers.find(isInView) : numbers[from + step];
    if (!next) {
      event.currentTarget.scrollBy(0, step * 40);
      return;
    }
    marked.current?.removeAttribute('data-marked');
    next.setAttribute('data-marked', '');
    next.scrollIntoView({ block: 'nearest' });
    marked.current = next;
  }

  return (
    <ScrollBox
      role="group"
      aria-label="Changed lines: the arrow keys choose one, Enter comments on it"
      onClick={({ target }: MouseEvent) => choose((target as Element).closest(NUMBERS))}
      onKeyDown={onKeyDown}
      className="diff-commentable min-h-0 flex-1"
    >
      {children}
    </ScrollBox>
  );
}
