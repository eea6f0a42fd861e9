import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { cn } from '../../lib/cn';

const hasMoreBelow = (box: HTMLElement) => box.scrollHeight - box.scrollTop - box.clientHeight > 2;

/** What is to be approved. It says when it goes on below, since blank lines look like its end. */
export function DetailBox({ className, children }: { className?: string; children: ReactNode }) {
  const ref = useRef<HTMLDivElement>(null);
  const [goesOn, setGoesOn] = useState(false);
  const [isLong, setIsLong] = useState(false);

  useLayoutEffect(() => {
    const box = ref.current!;
    const measure = () => {
      setIsLong(box.scrollHeight > box.clientHeight);
      setGoesOn(hasMoreBelow(box));
    };
    measure();
    const observer = globalThis.ResizeObserver && new ResizeObserver(measure);
    observer?.observe(box);
    return () => observer?.disconnect();
  }, []);

  return (
    <>
      <div
        ref={ref}
        onScroll={({ currentTarget }) => setGoesOn(hasMoreBelow(currentTarget))}
        className={cn(
          'max-h-[var(--detail-height,min(20rem,30vh))] overflow-auto rounded-md border border-line',
          className,
        )}
      >
        {children}
      </div>
      {/* It keeps its room at the end, so that the buttons below don't move. */}
      {isLong && (
        <p className={cn('mt-1 text-sm text-warning', !goesOn && 'invisible')}>
          There is more below. Scroll to read it.
        </p>
      )}
    </>
  );
}
