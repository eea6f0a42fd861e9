import { useState } from 'react';
import { oneLine } from '../../../common/shorten';
import { ChevronIcon } from '../../kit/chevron-icon';

/** What the model thought, behind a toggle that opens by itself while it thinks. */
export function ThinkingBlock({ text, streaming = false }: { text: string; streaming?: boolean }) {
  const [open, setOpen] = useState(streaming);
  const [wasStreaming, setWasStreaming] = useState(streaming);
  if (streaming !== wasStreaming) {
    setWasStreaming(streaming);
    if (streaming) setOpen(true);
  }

  const thought = oneLine(text);
  if (!thought) return null;
  return (
    <div>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="-ml-0.5 flex h-7 items-center gap-1 rounded-sm pr-1.5 text-muted select-none transition-colors duration-(--time-hover) hover:text-ink"
      >
        <ChevronIcon expanded={open} size={14} sideways />
        {streaming ? 'Thinking' : 'Thought'}
      </button>
      {open && (
        <p className="mt-0.5 mb-1 ml-1 border-l border-line pl-3 leading-[21px] break-words text-muted">{thought}</p>
      )}
    </div>
  );
}
