import { CircleDot, Layers, MessagesSquare, Monitor, Moon, Network, Sun } from 'lucide-react';
import type { ComponentType } from 'react';
import { askedIn, type RoomListItem } from '../../../common/rooms';
import { roomHref } from '../../navigation/room-href';
import type { ResolvedTheme } from '../../state/theme';
import { ROUTES } from '../routes';

export interface PaletteItem {
  id: string;
  label: string;
  hint?: string;
  group: 'Actions' | 'Go to' | 'Sessions';
  icon: ComponentType<{ size?: number }>;
  run: (newWindow: boolean) => void;
}

interface Surroundings {
  openPage: (href: string, newWindow: boolean) => void;
  newSessionHref: string;
  newSessionHint: string;
  theme: ResolvedTheme;
  setTheme: (theme: ResolvedTheme) => void;
}

const PAGES = ROUTES.filter(
  ({ pattern, redirect }) => !redirect && !pattern.includes(':') && pattern !== '/create' && pattern !== '/issues/new',
);

function stateOf({ workingAgents, pendingApprovals, seats }: RoomListItem): string | undefined {
  if (pendingApprovals > 0) return 'Needs approval';
  const asked = askedIn({ seats });
  if (asked.count > 0) return asked.what === 'plan' ? 'Plan to approve' : 'Needs an answer';
  return workingAgents > 0 ? `${workingAgents} working` : undefined;
}

/** Everything that the palette offers, in the order of an empty search. */
export function paletteItems(
  rooms: readonly RoomListItem[],
  { openPage, newSessionHref, newSessionHint, theme, setTheme }: Surroundings,
): PaletteItem[] {
  const leadsTo = (href: string) => (newWindow: boolean) => openPage(href, newWindow);
  const other = theme === 'dark' ? 'light' : 'dark';
  return [
    {
      id: 'new-session',
      label: 'New session',
      hint: newSessionHint,
      group: 'Actions',
      icon: Layers,
      run: leadsTo(newSessionHref),
    },
    { id: 'new-issue', label: 'New issue', group: 'Actions', icon: CircleDot, run: leadsTo('/issues/new') },
    { id: 'new-swarm', label: 'New swarm', group: 'Actions', icon: Network, run: leadsTo('/swarms?compose=1') },
    { id: 'machines', label: 'Machines', group: 'Actions', icon: Monitor, run: leadsTo('/machines') },
    {
      id: 'theme',
      label: `Switch to ${other} theme`,
      group: 'Actions',
      icon: other === 'light' ? Sun : Moon,
      run: () => setTheme(other),
    },
    ...PAGES.map(
      ({ pattern, label, icon }): PaletteItem => ({
        id: `page:${pattern}`,
        label,
        group: 'Go to',
        icon,
        run: leadsTo(pattern),
      }),
    ),
    ...rooms
      .filter(({ status }) => status !== 'archived')
      .map(
        (room): PaletteItem => ({
          id: `room:${room.id}`,
          label: room.name,
          hint: stateOf(room),
          group: 'Sessions',
          icon: MessagesSquare,
          run: leadsTo(roomHref(room.id)),
        }),
      ),
  ];
}
