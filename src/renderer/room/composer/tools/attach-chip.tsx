/*
 * Draws a small card with an icon, a name, a caption and a round remove button in its corner. The
 * chip doesn't take itself away: it calls `onRemove` and waits, and it goes when the parent stops
 * rendering it. A rejection becomes a toast and the chip can be used again.
 */
import { LoaderCircle, X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { showToast } from '../../../kit/toast';
import { failureText } from '../../../lib/resource';

interface Props {
  icon: ReactNode;
  name: string;
  /** What it is, in a word or two. */
  caption: string;
  tooltip: string;
  removeLabel: string;
  removeTitle: string;
  /** Rejects when it has to stay. */
  onRemove: () => Promise<void>;
}

/** Something that belongs to the agent or the room, above the text of the composer. */
export function AttachChip({ icon, name, caption, tooltip, removeLabel, removeTitle, onRemove }: Props) {
  const [isRemoving, setRemoving] = useState(false);
  // Never rejects because of `onRemove`, since the click handler that starts it has nobody to
  // catch an error.
  const remove = async () => {
    // Disables the button and shows the spinner, so a second click can't start another removal
    // while the first is under way.
    setRemoving(true);
    try {
      await onRemove();
    } catch (error) {
      showToast(failureText(error), 'danger');
    }
    // Reached after success and failure alike. If the parent has already dropped the chip, React
    // ignores the update.
    setRemoving(false);
  };
  return (
    <div
      title={tooltip}
      className="group relative flex h-11 max-w-60 items-center gap-2 rounded-lg border border-line bg-surface pr-4 pl-1.5 leading-4"
    >
      <span className="flex size-8 shrink-0 items-center justify-center rounded-md border border-line bg-page text-muted">
        {icon}
      </span>
      <span className="min-w-0">
        <span className="block truncate text-sm font-medium text-ink">{name}</span>
        <span className="block truncate text-2xs text-muted">{caption}</span>
      </span>
      <button
        type="button"
        aria-label={removeLabel}
        title={removeTitle}
        disabled={isRemoving}
        onClick={remove}
        className="absolute -top-1.5 -right-1.5 flex size-5 items-center justify-center rounded-full border border-line bg-raised text-muted shadow-raised transition-colors duration-(--time-hover) before:absolute before:-inset-1 hover:text-ink disabled:pointer-events-none"
      >
        {isRemoving ? (
          <LoaderCircle size={11} strokeWidth={2} className="animate-spin" />
        ) : (
          <X size={11} strokeWidth={2} />
        )}
      </button>
    </div>
  );
}
