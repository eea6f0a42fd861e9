import { useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { oneLine } from '../../../common/shorten';
import type { ArdixContext } from '../../chat/ardix/ardix-context';
import { AgentMark } from '../../kit/brand/agent-mark';
import { Button } from '../../kit/button';
import { useLayer, useLayerHost } from '../../lib/layers';
import { useOnView } from '../../lib/on-view';
import { editableTarget } from './editable-target';

const MIN_CHARS = 8;
const MAX_CHARS = 2000;

interface Offer {
  text: string;
  top: number;
  left: number;
}

function offerForSelection(): Offer | null {
  const selection = window.getSelection();
  if (!selection || selection.isCollapsed || editableTarget(selection.anchorNode)) return null;
  // The composer that would take the text lies under the dialog.
  if (selection.anchorNode?.parentElement?.closest('[aria-modal]')) return null;
  const text = oneLine(selection.toString());
  if (text.length < MIN_CHARS || text.length > MAX_CHARS) return null;
  const box = selection.getRangeAt(0).getBoundingClientRect();
  if (box.width === 0 && box.height === 0) return null;
  const left = Math.min(Math.max(8, box.left + box.width / 2 - 90), window.innerWidth - 190);
  return { text, top: Math.max(8, box.top - 38), left };
}

interface Props {
  orgId?: string | null;
  onPick: (context: ArdixContext) => void;
}

/** A button that floats over selected text and hands it to Ardix. */
export function AskArdixSelection({ orgId, onPick }: Props) {
  const isOffered = useOnView() && Boolean(orgId);
  const [offer, setOffer] = useState<Offer | null>(null);
  const host = useLayerHost();
  useLayer(offer !== null, () => setOffer(null));

  useEffect(() => {
    if (!isOffered) return;
    const listening = new AbortController();
    const options = { signal: listening.signal };
    let timer: ReturnType<typeof setTimeout>;
    const hide = () => {
      clearTimeout(timer);
      setOffer(null);
    };
    // The browser settles the selection after the event.
    const read = () => {
      clearTimeout(timer);
      timer = setTimeout(() => setOffer(offerForSelection()));
    };
    document.addEventListener('pointerup', read, options);
    document.addEventListener('keyup', ({ key }) => key !== 'Escape' && read(), options);
    document.addEventListener('scroll', hide, { ...options, capture: true });
    window.addEventListener('resize', hide, options);
    return () => {
      listening.abort();
      hide();
    };
  }, [isOffered]);

  if (!offer) return null;
  const { text, top, left } = offer;
  return createPortal(
    <Button
      className="fixed z-(--z-menu) animate-rise shadow-pop"
      style={{ top, left }}
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => {
        // First, since the composer that takes the focus puts its caret into the selection.
        window.getSelection()?.removeAllRanges();
        setOffer(null);
        onPick({ kind: 'selection', title: 'Selected text', snippet: text });
      }}
    >
      <span aria-hidden>
        <AgentMark size={14} />
      </span>
      Ask Ardix about this
    </Button>,
    host,
  );
}
