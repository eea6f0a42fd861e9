import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { FindOptions, FindResult } from '../../common/desktop';
import { desktop } from '../api/platform';
import { IconButton } from '../kit/icon-button';
import { FocusScope } from '../kit/radix';
import { useLayer } from '../lib/layers';
import { useStore } from '../lib/store';
import { isReadingRows, isSearching, onItsWay, readUndrawnRows, stopReadingRows } from '../lib/undrawn-rows';

/** So often, in milliseconds, the matches are counted anew while more of the page gets known. */
const RECOUNT_MS = 400;

interface Props {
  open: boolean;
  onClose: () => void;
  /** The text field, for a window that leads back into it. */
  field?: RefObject<HTMLInputElement | null>;
}

/** Finds text in what the window shows; the host searches and counts. */
export function FindBar({ open, onClose, field }: Props) {
  // Stays for the next search; the count doesn't.
  const [text, setText] = useState('');
  const [result, setResult] = useState<FindResult | null>(null);
  const own = useRef<HTMLInputElement>(null);
  const input = field ?? own;
  useLayer(open, onClose);

  const [isSearched, setSearched] = useState(false);
  const [isReading, setReading] = useState(false);
  const end = () => {
    stopReadingRows();
    desktop.find.stop();
    setResult(null);
    setSearched(false);
    setReading(false);
  };
  const onClosed = useEffectEvent(end);

  useEffect(() => desktop.find.onResult(setResult), []);
  useEffect(() => {
    // While the first letters are typed.
    if (open) queueMicrotask(() => readUndrawnRows());
    else onClosed();
  }, [open]);

  const isMoreComing = useStore(onItsWay, ({ size }) => size > 0);
  /** Some of what can be found isn't known yet. */
  const isPartial = isReading || isMoreComing;

  const recount = useEffectEvent(() => {
    // "0/0" would be said too early.
    setResult((result) => (result?.matches ? result : null));
    if (!isSearching.get()) return;
    // Lists that were drawn anew are read a part at a time, as for a search.
    if (!isReadingRows()) setReading(!readUndrawnRows(() => setReading(false)));
    desktop.find.start(text, { isRecount: true });
  });
  useEffect(() => {
    isSearching.set(isSearched);
    return () => isSearching.set(false);
  }, [isSearched]);
  useEffect(() => {
    if (!isPartial) return;
    const timer = setInterval(recount, RECOUNT_MS);
    return () => {
      clearInterval(timer);
      recount();
    };
  }, [isPartial]);

  const search = (value: string, options?: Partial<FindOptions>) => {
    if (!value) return end();
    setSearched(true);
    setReading(!readUndrawnRows(() => setReading(false)));
    desktop.find.start(value, options);
  };
  const step = (forward: boolean) => search(text, { forward, findNext: true });

  if (!open) return null;
  return (
    // A dialog below keeps the focus to itself unless this one asks for it.
    <FocusScope
      asChild
      // Before the next key is handled: a frame later the first letters would be in another field.
      onMountAutoFocus={(event) => {
        event.preventDefault();
        input.current?.focus();
        input.current?.select();
      }}
      onUnmountAutoFocus={(event) => event.preventDefault()}
    >
      <div
        data-find-skip
        className="absolute top-3 right-3 z-(--z-menu) flex animate-rise items-center gap-0.5 rounded-lg border border-line bg-raised p-1 pl-3 shadow-pop"
      >
        <input
          ref={input}
          aria-label="Find in page"
          placeholder="Find in page"
          value={text}
          onChange={(event) => {
            setText(event.target.value);
            search(event.target.value);
          }}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
            event.preventDefault();
            step(!event.shiftKey);
          }}
          className="h-7 w-44 bg-transparent text-ui text-ink"
        />
        {text && result && (result.matches > 0 || !isPartial) && (
          <span role="status" className="px-1.5 text-xs text-muted tabular-nums">
            {result.matches === 0 ? 0 : result.active}/{result.matches}
          </span>
        )}
        <IconButton size="sm" icon={ChevronUp} label="Previous match" disabled={!text} onClick={() => step(false)} />
        <IconButton size="sm" icon={ChevronDown} label="Next match" disabled={!text} onClick={() => step(true)} />
        <IconButton size="sm" icon={X} label="Close find" onClick={onClose} />
      </div>
    </FocusScope>
  );
}
