import { ArrowUp, LoaderCircle, Square, X } from 'lucide-react';
import { IconButton } from '../../../kit/icon-button';
import { cn } from '../../../lib/cn';
import { Waveform } from './waveform';

interface Props {
  onCancel: () => void;
  onStop: () => void;
  onSend: () => void;
  canSend: boolean;
  /** The last words are awaited. */
  finishing: boolean;
  compact?: boolean;
}

/** Stands in for the prompt while the microphone is live. */
export function VoiceRecordingBar({ onCancel, onStop, onSend, canSend, finishing, compact = false }: Props) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a frame of its own
    <div
      role="group"
      aria-label="Voice typing"
      className={cn(
        'flex items-center rounded-xl border border-accent bg-raised shadow-raised',
        compact ? 'gap-1.5 p-2' : 'gap-3 p-2.5',
      )}
    >
      <IconButton icon={X} label="Cancel voice typing" tooltip="Cancel" onClick={onCancel} className="rounded-full" />
      {/* The waveform has a microphone of its own, which goes with it. */}
      {finishing ? (
        <p role="status" className="flex min-w-0 flex-1 items-center justify-center gap-2 text-ui text-muted">
          <LoaderCircle size={14} className="shrink-0 animate-spin" />
          <span className="truncate">Waiting for the last words…</span>
        </p>
      ) : (
        <Waveform />
      )}
      <IconButton
        icon={Square}
        label="Stop and edit"
        disabled={finishing}
        onClick={onStop}
        className="rounded-full [&>svg]:size-3 [&>svg]:fill-current"
      />
      <IconButton
        icon={ArrowUp}
        label="Send"
        disabled={!canSend}
        onClick={onSend}
        className="rounded-full bg-inverse text-on-inverse hover:bg-inverse-hover hover:text-on-inverse"
      />
    </div>
  );
}
