import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { Label } from '../../kit/label';
import { cn } from '../../lib/cn';
import { roomAround } from './room-around';

export interface Suggestion {
  id: string;
  /** A heading over this and the following ones with the same. */
  group?: string;
  content: ReactNode;
}

interface Props {
  /** Its element id; rows are `${id}-0` and so on, for the text box to point at. */
  id: string;
  label: string;
  rows: readonly Suggestion[];
  active: number;
  onPick: (index: number) => void;
}

/** What a draft could go on with, above the box. The keys stay with the text. */
export function Suggestions({ id, label, rows, active, onPick }: Props) {
  const list = useRef<HTMLDivElement>(null);
  // After every render, since the composer grows with its text. In a low room the first rows would be cut off.
  useLayoutEffect(() => {
    const room = roomAround(list.current!);
    if (room) list.current!.style.setProperty('--room', `${room.above}px`);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another row is to be seen
  useEffect(() => {
    list.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' });
  }, [active]);
  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      aria-label={label}
      className="absolute inset-x-0 bottom-full z-(--z-menu) mb-2 max-h-[min(288px,var(--room,288px))] animate-rise overflow-y-auto rounded-lg border border-line bg-raised p-1 shadow-pop"
    >
      {rows.map(({ id: key, group, content }, index) => (
        <div key={key} role="presentation">
          {group && group !== rows[index - 1]?.group && <Label className="px-2 pt-2 pb-1">{group}</Label>}
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: the text box above all hears the keys */}
          <div
            id={`${id}-${index}`}
            role="option"
            tabIndex={-1}
            aria-selected={index === active}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onPick(index)}
            className={cn(
              'flex h-8 items-center gap-2 rounded-sm px-2 text-ui text-secondary hover:bg-control/60',
              index === active && 'bg-control text-ink',
            )}
          >
            {content}
          </div>
        </div>
      ))}
    </div>
  );
}
