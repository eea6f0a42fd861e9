import { LayoutGrid, Maximize, Minimize } from 'lucide-react';
import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { Button } from '../../kit/button';
import { IconButton } from '../../kit/icon-button';
import { cn } from '../../lib/cn';
import { counted } from '../../lib/counted';
import { LayerHostContext, useLayer, useLayerHost } from '../../lib/layers';
import { Link } from '../../navigation/router';
import { useFullscreen } from '../../room/header/full-screen';
import { useAuth } from '../../state/auth';
import { UserMenu } from '../../widgets/account/user-menu';
import { DocOverlayHost } from '../../widgets/docs/doc-overlay-host';
import { BoardAddTile } from './wall/board-add-tile';
import { BoardRoomSlot } from './wall/board-room-slot';
import { usePins } from './wall/use-pins';

type Pins = ReturnType<typeof usePins>;

/** Up to eight sessions live side by side, or one of them in front. */
export function BoardPage() {
  const pins = usePins();
  const { ids, focusedId, focus } = pins;
  useLayer(focusedId !== null, () => focus(null));

  // Each tile knows its room, of whichever workspace and also without the server.
  const [names, setNames] = useState<ReadonlyMap<string, string>>(new Map());
  const onNamed = useCallback((id: string, name: string) => setNames((known) => new Map(known).set(id, name)), []);

  const screen = useRef<HTMLDivElement>(null);
  const fullscreen = useFullscreen(screen);
  // Full screen shows only the Wall's element, so menus and dialogs move into it for that time.
  const tabHost = useLayerHost();
  const [layerHost] = useState(() => document.createElement('div'));
  useLayoutEffect(() => {
    (fullscreen.active ? screen.current : tabHost)?.append(layerHost);
    return () => layerHost.remove();
  }, [fullscreen.active, tabHost, layerHost]);

  return (
    <div ref={screen} className="@container/wall flex h-full flex-col bg-page">
      <LayerHostContext value={layerHost}>
        <DocOverlayHost>
          <header className="flex h-11 shrink-0 items-center gap-2 border-b border-line px-2">
            <Link
              href="/dashboard"
              aria-label="Back to dashboard"
              title="Back to dashboard"
              className="flex size-8 items-center justify-center rounded-md text-muted transition-colors duration-(--time-hover) hover:bg-control hover:text-ink"
            >
              <LayoutGrid size={16} strokeWidth={1.75} aria-hidden />
            </Link>
            <h1 className="font-semibold text-ink">Wall</h1>
            <span className="mr-auto text-sm text-muted tabular-nums">{counted(ids.length, 'session')}</span>
            {focusedId ? (
              <Button size="sm" onClick={() => focus(null)}>
                Exit focus
              </Button>
            ) : (
              <BoardAddTile pinnedIds={ids} onAdd={pins.add} />
            )}
            {fullscreen.supported && <FullscreenButton active={fullscreen.active} onToggle={fullscreen.toggle} />}
            <UserMenu />
          </header>
          {focusedId && ids.length > 1 && <FocusPills {...pins} names={names} />}
          {ids.length > 0 ? (
            <Tiles {...pins} onNamed={onNamed} />
          ) : (
            <BoardAddTile variant="empty" pinnedIds={ids} onAdd={pins.add} />
          )}
        </DocOverlayHost>
      </LayerHostContext>
    </div>
  );
}

const FullscreenButton = ({ active, onToggle }: { active: boolean; onToggle: () => void }) => (
  <IconButton
    icon={active ? Minimize : Maximize}
    label={active ? 'Exit fullscreen' : 'Enter fullscreen'}
    tooltip={active ? 'Exit fullscreen (Esc)' : undefined}
    aria-pressed={active}
    onClick={onToggle}
  />
);

function FocusPills({ ids, focusedId, focus, names }: Pins & { names: ReadonlyMap<string, string> }) {
  const nameOf = (id: string) => names.get(id) ?? id.slice(0, 8);
  return (
    <nav aria-label="Pinned sessions" className="flex shrink-0 gap-1 overflow-x-auto border-b border-line px-2 py-1.5">
      {ids.map((id) => (
        <button
          key={id}
          type="button"
          dir="auto"
          title={nameOf(id)}
          aria-pressed={id === focusedId}
          onClick={() => focus(id)}
          className="h-7 max-w-48 shrink-0 truncate rounded-full px-3 text-sm text-muted transition-colors duration-(--time-hover) hover:bg-control hover:text-ink aria-pressed:bg-accent-soft aria-pressed:text-accent-text"
        >
          {nameOf(id)}
        </button>
      ))}
    </nav>
  );
}

function Tiles({ ids, focusedId, focus, remove, onNamed }: Pins & { onNamed: (id: string, name: string) => void }) {
  const userName = useAuth().user?.name || 'Guest';
  const placeOf = (id: string) => (focusedId === null ? 'grid' : id === focusedId ? 'focused' : 'hidden');
  return (
    // The focused tile covers this element, however far the grid in it has scrolled.
    <div className="relative isolate min-h-0 flex-1">
      <div
        className={cn(
          'grid h-full auto-rows-[minmax(320px,1fr)] grid-cols-1 gap-2 overflow-y-auto p-2',
          ids.length === 2 && '@3xl/wall:grid-cols-2',
          ids.length > 2 && '@2xl/wall:grid-cols-2 @5xl/wall:grid-cols-3',
        )}
      >
        {ids.map((id) => (
          <BoardRoomSlot
            key={id}
            roomId={id}
            userName={userName}
            place={placeOf(id)}
            onFocus={focus}
            onRemove={remove}
            onNamed={onNamed}
          />
        ))}
      </div>
    </div>
  );
}
