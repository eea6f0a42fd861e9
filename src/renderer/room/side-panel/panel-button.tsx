import { PanelLeft } from 'lucide-react';
import { IconButton } from '../../kit/icon-button';
import { cn } from '../../lib/cn';
import { useRoomContext } from '../context/room-context';
import { CORNER_MARK_CLASS, PanelUnread } from './unread-pill';

/** The way to the side panel, first in its bar, wherever the panel is no column. */
export function PanelButton() {
  const { splitActive, openAgentsNavigator } = useRoomContext();
  return (
    <span className={cn('relative flex first:-ml-2', !splitActive && '@2xl/room:hidden')}>
      <IconButton icon={PanelLeft} size="sm" label="Agents & spaces" onClick={() => openAgentsNavigator('agents')} />
      <PanelUnread className={CORNER_MARK_CLASS} />
    </span>
  );
}
