import { cn } from '../../lib/cn';

/** For the text box that a `LongHint` follows, within a box that is `relative`. */
export const HINTED_CLASS = 'peer placeholder:truncate placeholder:text-transparent';

/** Stands in for a placeholder, which the browser cuts without an ellipsis while its text box has the focus. */
export const LongHint = ({ text, className }: { text?: string; className?: string }) => (
  <span
    aria-hidden
    data-hint={text}
    className={cn(
      'pointer-events-none absolute inset-x-0 top-0 hidden truncate text-faint peer-placeholder-shown:block after:content-[attr(data-hint)]',
      className,
    )}
  />
);
