import { ArrowUp, LoaderCircle, Square } from 'lucide-react';
import { memo, useLayoutEffect, useRef } from 'react';
import { HAND_MS } from '../../../common/durations';
import { Tooltip } from '../../kit/tooltip';
import { cn } from '../../lib/cn';
import { useFlash } from '../../lib/use-flash';

const LOOKS = {
  send: { label: 'Send prompt', Icon: ArrowUp, size: 18, fill: 'none' },
  stop: { label: 'Stop generating', Icon: Square, size: 12, fill: 'currentColor' },
  stopping: { label: 'Stopping', Icon: LoaderCircle, size: 16, fill: 'none' },
};
type SendState = keyof typeof LOOKS;
const STATES = Object.keys(LOOKS) as SendState[];

interface Props {
  state: SendState;
  /** For a box that sends something other than a prompt. */
  label?: string;
  canSubmit: boolean;
  onStop?: () => void;
}

/**
 * Sends the prompt; while a run goes on it stops that instead. A run begins and ends by itself, also in the moment in which
 * somebody reaches for the button, so each time it takes no press at first, and shows that it waits.
 */
export const SendButton = memo(function SendButton({ state, label = LOOKS[state].label, canSubmit, onStop }: Props) {
  const former = useRef(state);
  const [hasTurned, turn] = useFlash(HAND_MS);
  useLayoutEffect(() => {
    // It means nothing while it waits for an answer.
    if (state === 'stopping') return;
    if (former.current !== state) turn();
    former.current = state;
  });
  const isWanted = state === 'send' ? canSubmit : state === 'stop' && onStop !== undefined;
  const waits = isWanted && hasTurned;
  const shown = waits ? 'stopping' : state;
  return (
    <Tooltip label={label} side="top">
      <button
        type={state === 'send' ? 'submit' : 'button'}
        aria-label={label}
        disabled={!isWanted || waits}
        aria-busy={waits || undefined}
        onClick={(event) => {
          if (state !== 'stop') return;
          // A stop that takes effect at once makes this a submit button while the click is still under way.
          event.preventDefault();
          onStop?.();
        }}
        className="grid size-8 shrink-0 place-items-center rounded-full bg-inverse text-on-inverse transition-[background-color,opacity,scale] duration-(--time-hover) hover:bg-inverse-hover active:scale-[0.97] disabled:pointer-events-none disabled:opacity-40"
      >
        {STATES.map((each) => {
          const { Icon, size, fill } = LOOKS[each];
          return (
            <span
              key={each}
              // One icon leaves before the next one comes. They fade, without moving, also for those who want less motion.
              className={cn(
                'transition-[opacity,translate,scale] duration-(--time-press)! ease-[cubic-bezier(0.2,0,0.35,1)] [grid-area:1/1]',
                each === shown ? 'delay-200' : 'opacity-0 motion-safe:translate-y-[3px] motion-safe:scale-80',
              )}
            >
              <Icon
                size={size}
                strokeWidth={2}
                fill={fill}
                className={each === 'stopping' && each === shown ? 'animate-spin' : undefined}
              />
            </span>
          );
        })}
      </button>
    </Tooltip>
  );
});
