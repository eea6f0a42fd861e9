import { Search, X } from 'lucide-react';
import { type ReactNode, useEffect, useId, useLayoutEffect, useRef } from 'react';
import { IconButton } from '../../../kit/icon-button';
import { Input } from '../../../kit/input';
import { listen } from '../../../lib/listen';
import { GAP, roomAround } from '../room-around';

interface Props {
  title: string;
  /** Makes it a dialog of that name. */
  dialogLabel?: string;
  description?: ReactNode;
  closeLabel: string;
  onClose: () => void;
  onPressOutside?: () => void;
  search: string;
  onSearch: (text: string) => void;
  searchPlaceholder: string;
  error: string;
  /** Under the error: why nothing can be changed. */
  note?: ReactNode;
  footer?: ReactNode;
  children: ReactNode;
}

/** With less it would show no row. */
const MIN_HEIGHT = 300;

/**
 * An empty chat has its composer near the top. Without room above it the panel opens below, and without room there either
 * it covers the composer.
 */
function place(panel: HTMLElement): void {
  const room = roomAround(panel);
  if (!room) return;
  const { composer, above, below } = room;
  const isBelow = above < MIN_HEIGHT && below >= MIN_HEIGHT;
  panel.style.setProperty('--room', `${isBelow ? below : Math.max(above, MIN_HEIGHT)}px`);
  const overlap = Math.max(0, panel.offsetHeight - above);
  panel.style.marginBottom = `${isBelow ? -(composer.height + GAP + panel.offsetHeight) : GAP - overlap}px`;
}

/** A picker above the composer. It stays while the person goes on writing, until it is closed. */
export function ComposerPanel({
  title,
  dialogLabel,
  description,
  closeLabel,
  onClose,
  onPressOutside,
  search,
  onSearch,
  searchPlaceholder,
  error,
  note,
  footer,
  children,
}: Props) {
  const titleId = useId();
  const box = useRef<HTMLElement>(null);
  // After every render, since the rows decide its height.
  useLayoutEffect(() => {
    const refit = () => place(box.current!);
    refit();
    return listen(window, { resize: refit });
  });
  useEffect(() => {
    if (!onPressOutside) return;
    const press = ({ target }: PointerEvent) => box.current?.contains(target as Node) || onPressOutside();
    // In the capture phase, which a press that opens the panel has passed already.
    return listen(document, { pointerdown: press }, { capture: true });
  }, [onPressOutside]);
  return (
    <section
      ref={box}
      {...(dialogLabel ? { role: 'dialog', 'aria-label': dialogLabel } : { 'aria-labelledby': titleId })}
      className="absolute bottom-full left-0 z-(--z-menu) flex max-h-[min(440px,60vh,var(--room,440px))] w-full max-w-110 animate-rise flex-col rounded-lg border border-line bg-raised text-base shadow-pop"
    >
      <header className="flex items-start gap-2 py-2 pr-2 pl-3">
        <div className="min-w-0 flex-1 pt-1">
          <h2 id={titleId} className="font-medium text-ink">
            {title}
          </h2>
          {description && <p className="text-sm text-muted">{description}</p>}
        </div>
        <IconButton icon={X} label={closeLabel} size="sm" onClick={onClose} />
      </header>
      <div className="relative px-3 pb-2">
        <Search size={14} className="pointer-events-none absolute top-2.25 left-5.5 text-muted" />
        <Input
          type="search"
          value={search}
          placeholder={searchPlaceholder}
          aria-label={searchPlaceholder}
          autoFocus
          onChange={(event) => onSearch(event.currentTarget.value)}
          className="pl-8"
        />
      </div>
      {error && (
        <p role="alert" className="px-3 pb-2 text-sm text-danger-text">
          {error}
        </p>
      )}
      {note && <p className="px-3 pb-2 text-sm text-warning-text">{note}</p>}
      <div className="min-h-0 flex-1 overflow-y-auto border-t border-line p-1">{children}</div>
      {footer && <footer className="border-t border-line px-3 py-2">{footer}</footer>}
    </section>
  );
}
