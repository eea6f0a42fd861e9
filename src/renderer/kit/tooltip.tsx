import { Tooltip as Radix } from 'radix-ui';
import type { ComponentProps, ReactElement } from 'react';
import { useLayerHost } from '../lib/layers';

interface Props {
  /** Nothing shows without one. */
  label?: string;
  side?: ComponentProps<typeof Radix.Content>['side'];
  /** One element that takes a ref and the usual attributes. */
  children: ReactElement;
}

export function Tooltip({ label, side = 'bottom', children }: Props) {
  const host = useLayerHost();
  if (!label) return children;
  return (
    <Radix.Provider delayDuration={500} disableHoverableContent>
      <Radix.Root>
        {/* Not for a focus that a dialog or menu moved here by itself. */}
        <Radix.Trigger
          asChild
          onFocus={(event) => event.currentTarget.matches(':focus-visible') || event.preventDefault()}
        >
          {children}
        </Radix.Trigger>
        <Radix.Portal container={host}>
          <Radix.Content
            side={side}
            sideOffset={6}
            collisionPadding={8}
            // Escape belongs to what lies under the tooltip.
            onEscapeKeyDown={(event) => event.preventDefault()}
            className="pointer-events-none z-(--z-tooltip) max-w-70 animate-rise rounded-sm bg-inverse px-2 py-1 text-xs text-on-inverse"
          >
            {label}
          </Radix.Content>
        </Radix.Portal>
      </Radix.Root>
    </Radix.Provider>
  );
}
