/*
 * Shows how far a push-to-talk dictation has come and ties it to the life of the mounted host.
 * `startPushToTalk` reports each view to `setView`, and `Notice` draws it through a portal in the
 * layer host.
 */
import { LoaderCircle, Mic } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { micSupported } from '../../api/dictation';
import { IS_MAC } from '../../api/platform';
import { cn } from '../../lib/cn';
import { useLayer, useLayerHost } from '../../lib/layers';
import { IDLE, type PushToTalk, type PushToTalkView, startPushToTalk } from './push-to-talk';

const FLOATING = 'pointer-events-none fixed z-(--z-toast) animate-rise border border-line bg-raised shadow-pop';

function Notice({ view }: { view: PushToTalkView }) {
  // A start stays unseen: the pill appears only once the dictation reports that it listens.
  if (view.phase === 'idle' || view.phase === 'starting') return null;
  if (view.phase === 'failed') {
    return (
      <p
        role="alert"
        className={cn(FLOATING, 'inset-x-4 bottom-6 mx-auto w-fit max-w-120 rounded-lg px-3.5 py-2.5 text-danger-text')}
      >
        {view.hint}
      </p>
    );
  }
  // The pill sits 40 px above the field but stays inside the window: a field at top 30 gives 8
  // instead of -10, and one at left 900 in a window 1000 px wide gives 820.
  const { phase, box } = view;
  return (
    <p
      role="status"
      style={{ top: Math.max(8, box.top - 40), left: Math.min(window.innerWidth - 180, Math.max(8, box.left)) }}
      className={cn(FLOATING, 'flex h-8 items-center gap-1.5 rounded-full px-3 text-sm whitespace-nowrap')}
    >
      {phase === 'listening' ? (
        <Mic size={14} className="animate-live text-accent" />
      ) : (
        <LoaderCircle size={14} className="animate-spin text-muted" />
      )}
      {phase === 'listening' ? `Listening · release ${IS_MAC ? '⌥' : 'Alt'}` : 'Finishing…'}
    </p>
  );
}

/** Holding Alt in a text field dictates into it. One for each window. */
export function PushToTalkHost() {
  const [view, setView] = useState(IDLE);
  const pushToTalk = useRef<PushToTalk>(null);
  useEffect(() => {
    if (!micSupported()) return;
    pushToTalk.current = startPushToTalk(setView);
    return pushToTalk.current.dispose;
  }, []);
  // Only starting, listening and finishing carry a `box`. During these the host holds a layer of
  // its own, so Escape cancels the dictation and doesn't reach a dialog below.
  useLayer('box' in view, () => pushToTalk.current?.cancel());
  return createPortal(<Notice view={view} />, useLayerHost());
}
