import './kit.css';
import { Popover as Radix } from 'radix-ui';
import { createContext, type ReactElement, type ReactNode, useContext, useRef, useState } from 'react';
import { cn } from '../lib/cn';
import { useLayer, useLayerHost } from '../lib/layers';
import { moveFocus, moveToTyped } from './arrow-keys';
import { useReleaseFocus } from './release-focus';

/** Closes the enclosing popover; does nothing outside one. */
const CloseContext = createContext<() => void>(() => {});
export const useClosePopover = () => useContext(CloseContext);

/** Where the arrow keys stop in a menu. */
const MENU_STOPS = '[role^=menuitem], [role=option]';

interface Props {
  /** A button that takes a ref; pressing it opens and closes. */
  trigger: ReactElement;
  /** Left out, the popover keeps its own state. */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  side?: 'top' | 'bottom' | 'left' | 'right';
  align?: 'start' | 'center' | 'end';
  /** A "menu" moves with the arrow keys and holds menu items; a "dialog" holds anything. */
  role?: 'menu' | 'dialog';
  label?: string;
  className?: string;
  children: ReactNode;
}

/** A small box beside its trigger. A press elsewhere and Escape close it. */
export function Popover({
  trigger,
  open: given,
  onOpenChange,
  side = 'bottom',
  align = 'start',
  role = 'menu',
  label,
  className,
  children,
}: Props) {
  const [own, setOwn] = useState(false);
  const open = given ?? own;
  const change = (next: boolean) => {
    setOwn(next);
    onOpenChange?.(next);
  };
  const close = useLayer(open, () => change(false));
  const host = useLayerHost();
  const box = useRef<HTMLDivElement>(null);
  const opener = useRef<HTMLButtonElement>(null);
  useReleaseFocus(open, box);
  /** By an entry: the focus is back before a dialog that the entry opens remembers where it was. */
  const closeFromInside = () => {
    opener.current?.focus({ preventScroll: true });
    close();
  };

  return (
    <Radix.Root open={open} onOpenChange={change}>
      <Radix.Trigger ref={opener} asChild aria-haspopup={role}>
        {trigger}
      </Radix.Trigger>
      <Radix.Portal container={host}>
        <Radix.Content
          ref={box}
          role={role}
          aria-label={label}
          side={side}
          align={align}
          sideOffset={8}
          collisionPadding={8}
          onOpenAutoFocus={(event) => {
            // Left to itself, the focus skips links and may start on a switch further down.
            const first = role === 'menu' && box.current?.querySelector<HTMLElement>(MENU_STOPS);
            if (!first) return;
            event.preventDefault();
            first.focus({ preventScroll: true });
          }}
          onCloseAutoFocus={(event) => event.preventDefault()}
          onKeyDown={(event) => {
            if (role !== 'menu') return;
            moveFocus(event, MENU_STOPS, 'y');
            moveToTyped(event, MENU_STOPS);
          }}
          className={cn(
            'z-(--z-menu) flex max-h-(--radix-popover-content-available-height) min-w-50 animate-rise flex-col overflow-y-auto rounded-lg border border-line bg-raised p-1 shadow-pop outline-none data-[state=closed]:animate-[leave_var(--time-close)_ease-in_both]',
            className,
          )}
        >
          <CloseContext value={closeFromInside}>{children}</CloseContext>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
