import { Columns2, LayoutList, type LucideIcon } from 'lucide-react';
import type { RoomChoices } from '../context/room-view';

interface Layout {
  value: RoomChoices['viewMode'];
  label: string;
  description: string;
  icon: LucideIcon;
}

/** How a room's agents are laid out. */
export const LAYOUTS: readonly Layout[] = [
  {
    value: 'tabs',
    label: 'Tabs',
    description: 'One agent at a time. Pick an agent from the list on the left.',
    icon: LayoutList,
  },
  { value: 'split', label: 'Split', description: 'See several agents side by side.', icon: Columns2 },
];
