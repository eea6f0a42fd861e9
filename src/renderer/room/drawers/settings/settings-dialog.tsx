/*
 * Shows the room's settings as a modal with a list of tabs and the content of the active one. A
 * table describes the tabs, and the room's current state decides which of them are offered. The
 * dialog keeps the chosen tab id and passes it to the body, which settles what is active on every
 * render. Opening the dialog also reloads the room info, so the tabs draw on fresh data.
 */
import { Bell, Bot, type LucideIcon, Plug, Share2, SlidersHorizontal, TriangleAlert, X } from 'lucide-react';
import { type ComponentType, useEffect, useId, useState } from 'react';
import { Banner } from '../../../kit/banner';
import { IconButton } from '../../../kit/icon-button';
import { Modal } from '../../../kit/modal';
import { cn } from '../../../lib/cn';
import { useRoomContext, useRoomValue } from '../../context/room-context';
import { isTeamRoom, type RoomView } from '../../context/room-view';
import { AccessSettings } from './access-settings';
import { AgentsSettings } from './agents-settings';
import { DangerSettings } from './danger-settings';
import { GeneralSettings } from './general-settings';
import { RoomIntegrationsSection } from './integrations-settings';
import { NotificationsSettings } from './notifications-settings';

/**
 * Describes one entry of the list and the component that fills the pane. `Content` takes no props:
 * the tabs read the room from the context themselves.
 */
interface Tab {
  id: string;
  label: string;
  icon: LucideIcon;
  Content: ComponentType;
  /**
   * Left out for a tab that is offered to everyone. The parameter names the few fields of the room
   * that a condition may depend on.
   */
  isOffered?: (room: Pick<RoomView, 'roomInfo' | 'canManage' | 'canFlag' | 'isArchived' | 'amHost'>) => boolean;
}

/**
 * The order here is the order on screen. The first entry must stay without a condition, because
 * the body falls back to it when the chosen tab isn't offered.
 */
const TABS: Tab[] = [
  { id: 'general', label: 'General', icon: SlidersHorizontal, Content: GeneralSettings },
  { id: 'agents', label: 'Agents & view', icon: Bot, Content: AgentsSettings },
  { id: 'access', label: 'Access & sharing', icon: Share2, Content: AccessSettings },
  { id: 'integrations', label: 'Integrations', icon: Plug, Content: RoomIntegrationsSection, isOffered: isTeamRoom },
  {
    id: 'notifications',
    label: 'Notifications',
    icon: Bell,
    Content: NotificationsSettings,
    // Matches the two sections of that tab, which would be empty for a person with neither right.
    isOffered: ({ canManage, canFlag }) => canManage || canFlag,
  },
  {
    id: 'danger',
    label: 'Danger zone',
    icon: TriangleAlert,
    Content: DangerSettings,
    // An archived session has stopped, and its host never leaves.
    isOffered: ({ isArchived, amHost }) => !isArchived || !amHost,
  },
];

/** All that a person may see and change about the room. It opens again on the tab that it was left on. */
export function RoomSettingsDialog() {
  const { settingsOpen, setSettingsOpen, reloadRoomInfo } = useRoomContext();
  const name = useRoomValue(({ roomInfo, roomId }) => roomInfo?.name || roomId);
  // Kept here and not in the body, so the choice doesn't depend on the modal's content staying
  // mounted while it is closed.
  const [chosen, setChosen] = useState('general');
  const titleId = useId();
  // Runs on opening, not on closing. It also runs again if `reloadRoomInfo` changes while the
  // dialog is open, so that function has to keep its identity between renders or the reloads would
  // repeat.
  useEffect(() => {
    if (settingsOpen) void reloadRoomInfo();
  }, [settingsOpen, reloadRoomInfo]);
  return (
    <Modal
      open={settingsOpen}
      onClose={() => setSettingsOpen(false)}
      labelledBy={titleId}
      className="inset-0 m-auto flex h-[min(640px,85vh)] w-[min(780px,calc(100vw-32px))] flex-col overflow-hidden rounded-xl border"
    >
      {(close) => (
        <>
          <header className="border-b border-line py-3.5 pr-14 pl-5">
            <h2 id={titleId} className="text-lg font-medium text-ink">
              Session settings
            </h2>
            <p className="truncate text-ui text-muted">{name}</p>
          </header>
          <SettingsBody chosen={chosen} onChoose={setChosen} />
          <IconButton
            icon={X}
            label="Close settings"
            tooltip=""
            onClick={close}
            className="absolute top-3.5 right-3.5"
          />
        </>
      )}
    </Modal>
  );
}

/**
 * Takes the chosen id as a wish: the tab may have gone since it was picked.
 */
function SettingsBody({ chosen, onChoose }: { chosen: string; onChoose: (id: string) => void }) {
  const room = useRoomContext();
  // `??` fills in for a missing condition and leaves a false result alone, so a tab is hidden just
  // when its condition says so.
  const tabs = TABS.filter(({ isOffered }) => isOffered?.(room) ?? true);
  // If a host has "danger" open and the room becomes archived, that tab drops out and General is
  // shown. The chosen id isn't overwritten, so the tab returns if it is offered again. General has
  // no condition, so the list is never empty.
  const active = tabs.find(({ id }) => id === chosen) ?? tabs[0]!;
  // The key on the scrolling pane makes React build it anew for another tab, so scroll position
  // and local state don't carry over. The tab list stays usable while the role is unknown, and
  // just the content waits.
  return (
    <div className="flex min-h-0 flex-1 max-sm:flex-col">
      <nav
        aria-label="Settings"
        className="flex shrink-0 gap-0.5 overflow-auto border-line p-2 max-sm:border-b sm:w-48 sm:flex-col sm:border-r"
      >
        {tabs.map(({ id, label, icon: Icon }) => (
          <button
            key={id}
            type="button"
            aria-current={id === active.id ? 'page' : undefined}
            onClick={() => onChoose(id)}
            className={cn(
              'flex h-8 shrink-0 items-center gap-2.5 rounded-md px-2.5 -outline-offset-2 transition-colors duration-(--time-hover) aria-[current]:font-medium',
              id === 'danger'
                ? 'text-danger-text hover:bg-danger-soft aria-[current]:bg-danger-soft'
                : 'text-secondary hover:bg-control/60 aria-[current]:bg-control aria-[current]:text-ink',
            )}
          >
            <Icon size={16} />
            {label}
          </button>
        ))}
      </nav>
      <div className="flex min-h-0 min-w-0 flex-1 flex-col">
        {/* The dialog covers the line in which the room tells of a failure. */}
        {room.actionError && (
          <Banner tone="danger" className="mx-5 mt-4">
            {room.actionError}
          </Banner>
        )}
        <div key={active.id} className="scrolling-body flex min-h-0 flex-1 flex-col gap-6 overflow-y-auto p-5">
          {/* A list record names neither the person's role nor the room's rules. */}
          {room.isRoleKnown ? (
            <active.Content />
          ) : (
            <p className="m-auto text-muted">Waiting for the server to open this session…</p>
          )}
        </div>
      </div>
    </div>
  );
}
