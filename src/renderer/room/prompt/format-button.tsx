import type { ReactNode } from 'react';
import { Tooltip } from '../../kit/tooltip';

interface Props {
  /** Its tooltip and its accessible name. */
  label: string;
  onClick: () => void;
  disabled?: boolean;
  children: ReactNode;
}

/** A button that acts on the selection of an editor, which therefore keeps the focus. */
export function FormatButton({ label, onClick, disabled, children }: Props) {
  return (
    <Tooltip label={label} side="top">
      <button
        type="button"
        aria-label={label}
        disabled={disabled}
        onMouseDown={(event) => event.preventDefault()}
        onClick={onClick}
        className="flex size-7 shrink-0 items-center justify-center rounded-sm text-muted transition-colors duration-(--time-hover) hover:bg-control hover:text-ink disabled:pointer-events-none disabled:opacity-50"
      >
        {children}
      </button>
    </Tooltip>
  );
}
