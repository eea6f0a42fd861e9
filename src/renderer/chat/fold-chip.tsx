import type { LucideIcon } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import { ChevronIcon } from '../kit/chevron-icon';
import { cn } from '../lib/cn';

/** The look of a chip that can be pressed. */
export const CHIP_BUTTON =
  'inline-flex h-6 max-w-full items-center gap-1.5 rounded-md border border-line bg-surface px-2 text-xs whitespace-nowrap text-secondary transition-colors duration-(--time-hover) hover:bg-control hover:text-ink';

interface Props {
  icon: LucideIcon;
  label: ReactNode;
  /** Drawn only while it is open. */
  children: ReactNode;
}

/** A chip that opens into a box with more. Both stand in a row that wraps. */
export function FoldChip({ icon: Icon, label, children }: Props) {
  const [open, setOpen] = useState(false);
  const boxId = useId();
  return (
    <>
      <button
        type="button"
        aria-expanded={open}
        aria-controls={open ? boxId : undefined}
        onClick={() => setOpen(!open)}
        className={cn(CHIP_BUTTON, 'tabular-nums select-none')}
      >
        <Icon size={14} />
        {label}
        <ChevronIcon expanded={open} size={14} />
      </button>
      {open && (
        <div id={boxId} className="w-full min-w-0 overflow-hidden rounded-md border border-line bg-surface">
          {children}
        </div>
      )}
    </>
  );
}
