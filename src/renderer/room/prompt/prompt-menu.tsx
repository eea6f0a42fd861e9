import {
  type CSSProperties,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { moveFocus } from '../../kit/arrow-keys';
import { useLayer, useLayerHost } from '../../lib/layers';
import { listen } from '../../lib/listen';
import { MENU_WIDTH, menuPosition } from './menu-position';

interface Props {
  open: boolean;
  onClose: () => void;
  /** The button that opened it. */
  anchor: RefObject<HTMLElement | null>;
  /** The id of the button, whose name is the menu's too. */
  labelledBy: string;
  /** As wide as the whole prompt instead of the usual width. */
  matchComposerWidth?: boolean;
  children: ReactNode;
}

/** A menu of the prompt. A press elsewhere, Escape and leaving it with the keys close it. */
export function PromptMenu({ open, ...rest }: Props) {
  return open ? <OpenMenu {...rest} /> : null;
}

function OpenMenu({ onClose, anchor, labelledBy, matchComposerWidth = false, children }: Omit<Props, 'open'>) {
  const host = useLayerHost();
  const box = useRef<HTMLDivElement>(null);
  const [style, setStyle] = useState<CSSProperties>();
  const close = useLayer(true, onClose);

  const place = useEffectEvent(() => {
    const button = anchor.current;
    if (!button) return;
    const { left, top, bottom } = button.getBoundingClientRect();
    const form = matchComposerWidth ? button.closest('form')?.getBoundingClientRect() : undefined;
    setStyle(menuPosition({ left: form?.left ?? left, top, bottom }, form?.width ?? MENU_WIDTH));
  });
  useLayoutEffect(() => {
    place();
    return listen(window, { resize: () => place() });
  }, []);
  const isPlaced = style !== undefined;
  useLayoutEffect(() => {
    if (!isPlaced) return;
    const current = box.current?.querySelector<HTMLElement>('[aria-checked=true]:enabled');
    (current ?? box.current?.querySelector<HTMLElement>('[role^=menuitem]:enabled'))?.focus();
  }, [isPlaced]);

  const leave = useEffectEvent((target: EventTarget | null) => {
    const isInside = target instanceof Node && (box.current?.contains(target) || anchor.current?.contains(target));
    if (!isInside) close();
  });
  useEffect(() => listen(document, { pointerdown: ({ target }) => leave(target) }, { capture: true }), []);

  return createPortal(
    <div
      ref={box}
      role="menu"
      aria-labelledby={labelledBy}
      tabIndex={-1}
      style={style}
      className="fixed z-(--z-menu) flex animate-rise flex-col overflow-y-auto rounded-lg border border-line bg-raised p-1 shadow-pop outline-none"
      onKeyDown={(event) => moveFocus(event, '[role^=menuitem]', 'y')}
      onBlur={({ relatedTarget }) => relatedTarget && leave(relatedTarget)}
    >
      {children}
    </div>,
    host,
  );
}
