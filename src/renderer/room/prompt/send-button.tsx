import { ArrowUp, LoaderCircle, Square } from 'lucide-react';
import { AnimatePresence, domAnimation, LazyMotion, MotionConfig } from 'motion/react';
import * as m from 'motion/react-m';
import { memo } from 'react';
import { Tooltip } from '../../kit/tooltip';

type SendState = 'send' | 'stop' | 'stopping';

const LOOKS = {
  send: { label: 'Send prompt', icon: <ArrowUp size={18} strokeWidth={2} aria-hidden /> },
  stop: { label: 'Stop generating', icon: <Square size={12} strokeWidth={2} fill="currentColor" aria-hidden /> },
  stopping: {
    label: 'Stopping',
    icon: <LoaderCircle size={16} strokeWidth={2} aria-hidden className="animate-spin" />,
  },
};

interface Props {
  state: SendState;
  /** For a box that sends something other than a prompt. */
  label?: string;
  canSubmit: boolean;
  onStop?: () => void;
}

/** Sends the prompt; while a run goes on it stops that instead. */
export const SendButton = memo(function SendButton({ state, label = LOOKS[state].label, canSubmit, onStop }: Props) {
  const { icon } = LOOKS[state];
  const isEnabled = state === 'send' ? canSubmit : state === 'stop' && onStop !== undefined;
  return (
    <Tooltip label={label} side="top">
      <button
        type={state === 'send' ? 'submit' : 'button'}
        aria-label={label}
        disabled={!isEnabled}
        onClick={(event) => {
          if (state !== 'stop') return;
          // A stop that takes effect at once makes this a submit button while the click is still under way.
          event.preventDefault();
          onStop?.();
        }}
        className="flex size-8 shrink-0 items-center justify-center rounded-full bg-inverse text-on-inverse transition-[background-color,opacity,scale] duration-(--time-hover) hover:bg-inverse-hover active:scale-[0.97] disabled:pointer-events-none disabled:opacity-40"
      >
        <LazyMotion features={domAnimation} strict>
          <MotionConfig reducedMotion="user" transition={{ type: 'spring', duration: 0.16, bounce: 0.2 }}>
            <AnimatePresence mode="wait" initial={false}>
              <m.span
                key={state}
                initial={{ opacity: 0, y: 3, scale: 0.8 }}
                animate={{ opacity: 1, y: 0, scale: 1 }}
                exit={{ opacity: 0, y: 3, scale: 0.8 }}
              >
                {icon}
              </m.span>
            </AnimatePresence>
          </MotionConfig>
        </LazyMotion>
      </button>
    </Tooltip>
  );
});
