import { LayoutGrid, Maximize, Minimize } from 'lucide-react';
import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import type { RoomInfo } from '../../../common/rooms';
import { Button } from '../../kit/button';
import { IconButton } from '../../kit/icon-button';
import { LayerHost } from '../../kit/use-confirm';
import { cn } from '../../lib/cn';
import { counted } from '../../lib/counted';
import { useLayer, useLayerHost } from '../../lib/layers';
import { Link } from '../../navigation/router';
import { useFullscreen } from '../../room/header/full-screen';
import { useAuth } from '../../state/auth';
import { useOrgs } from '../../state/orgs-store';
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
  const [rooms, setRooms] = useState<ReadonlyMap<string, RoomInfo>>(new Map());
  const onOpened = useCallback(
    (room: RoomInfo) =>
      setRooms((known) => (known.get(room.id)?.name === room.name ? known : new Map(known).set(room.id, room))),
    [],
  );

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
      <LayerHost host={layerHost}>
        <DocOverlayHost>
          <header className="flex h-11 shrink-0 items-center gap-2 border-b border-line px-2">
            <Link
              href="/dashboard"
              aria-label="Back to dashboard"
              title="Back to dashboard"
              className="flex size-8 items-center justify-center rounded-md text-muted transition-colors duration-(--time-hover) hover:bg-control hover:text-ink"
            >
              <LayoutGrid size={16} />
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
          {focusedId && ids.length > 1 && <FocusPills {...pins} rooms={rooms} />}
          {ids.length > 0 ? (
            <Tiles {...pins} onOpened={onOpened} />
          ) : (
            <BoardAddTile variant="empty" pinnedIds={ids} onAdd={pins.add} />
          )}
        </DocOverlayHost>
      </LayerHost>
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

function FocusPills({ ids, focusedId, focus, rooms }: Pins & { rooms: ReadonlyMap<string, RoomInfo> }) {
  const orgs = useOrgs();
  const nameOf = (id: string) => {
    const room = rooms.get(id);
    if (!room) return id.slice(0, 8);
    const { name, orgId } = room;
    const isTaken = ids.some((other) => other !== id && rooms.get(other)?.name === name);
    const workspace = isTaken && orgs.find((org) => (orgId ? org.id === orgId : org.isPersonal))?.name;
    return workspace ? `${name} · ${workspace}` : name;
  };
  return (
    <nav
      aria-label="Pinned sessions"
      className="flex shrink-0 gap-1 overflow-x-auto [scrollbar-width:none] border-b border-line px-2 py-1.5"
    >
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

function Tiles({ ids, focusedId, focus, remove, onOpened }: Pins & { onOpened: (room: RoomInfo) => void }) {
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
            onOpened={onOpened}
          />
        ))}
      </div>
    </div>
  );
}
