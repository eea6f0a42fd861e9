import { ArrowUp, Square, X } from 'lucide-react';
import { IconButton } from '../../../kit/icon-button';
import { cn } from '../../../lib/cn';
import { Waveform } from './waveform';

interface Props {
  onCancel: () => void;
  onStop: () => void;
  onSend: () => void;
  canSend: boolean;
  compact?: boolean;
}

/** Stands in for the prompt while the microphone is live. */
export function VoiceRecordingBar({ onCancel, onStop, onSend, canSend, compact = false }: Props) {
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
      <Waveform />
      <IconButton
        icon={Square}
        label="Stop and edit"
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
