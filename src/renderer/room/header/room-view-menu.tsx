import { Check, ChevronDown } from 'lucide-react';
import { Button } from '../../kit/button';
import { Label } from '../../kit/label';
import { menuRowClass } from '../../kit/menu-item';
import { Popover, useClosePopover } from '../../kit/popover';
import { cn } from '../../lib/cn';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { shownLayout } from '../context/room-view';
import { LAYOUTS } from './layouts';

/** Chooses between one agent at a time and several side by side. */
export function RoomViewMenu() {
  const viewMode = useRoomValue(shownLayout);
  const current = LAYOUTS.find(({ value }) => value === viewMode) ?? LAYOUTS[0]!;
  return (
    <Popover
      label="Agent layout"
      className="w-70"
      trigger={
        <Button size="sm" variant="ghost" title="How agents are laid out" className="text-ui font-normal">
          <span className="text-muted @max-2xl:sr-only">View</span> {current.label}
          <ChevronDown size={14} className="text-muted" />
        </Button>
      }
    >
      <Label className="px-2 pt-1.5 pb-1">Agent layout</Label>
      <LayoutItems />
      {viewMode === 'split' && (
        <p className="mx-1 mt-1 border-t border-line px-1 pt-2 pb-1 text-sm text-muted">
          Choose which agents show with the eye button.
        </p>
      )}
    </Popover>
  );
}

function LayoutItems() {
  const { setViewMode } = useRoomContext();
  const viewMode = useRoomValue(shownLayout);
  const close = useClosePopover();
  return LAYOUTS.map(({ value, label, description, icon: Icon }) => (
    <button
      key={value}
      type="button"
      role="menuitemradio"
      aria-checked={value === viewMode}
      onClick={() => {
        close();
        setViewMode(value);
      }}
      className={cn(menuRowClass, 'h-auto! items-start py-1.5')}
    >
      <Icon size={16} className="mt-px shrink-0" />
      <span className="flex-1">
        <span className="block text-ink">{label}</span>
        <span className="block text-sm text-muted">{description}</span>
      </span>
      <Check
        size={14}
        strokeWidth={2}
        className={cn('mt-0.5 shrink-0 text-accent-text', value !== viewMode && 'invisible')}
      />
    </button>
  ));
}
