import { type ReactNode, useState } from 'react';
import { ChevronIcon } from './chevron-icon';

interface Props {
  /** A function words it by whether it is open. */
  label: ReactNode | ((isOpen: boolean) => ReactNode);
  children: ReactNode;
}

/** A line that opens into more. What it holds is drawn only while it is open. */
export function Disclosure({ label, children }: Props) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex min-h-7 items-center gap-1.5 rounded-sm text-left text-ui font-medium text-secondary transition-colors duration-(--time-hover) hover:text-ink"
      >
        <ChevronIcon expanded={isOpen} size={14} sideways className="text-faint" />
        <span>{typeof label === 'function' ? label(isOpen) : label}</span>
      </button>
      {isOpen && <div className="mt-2">{children}</div>}
    </div>
  );
}
