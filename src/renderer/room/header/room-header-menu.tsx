import {
  Brain,
  Ellipsis,
  type LucideIcon,
  Maximize,
  MessageCircleReply,
  Minimize,
  PanelLeft,
  ScrollText,
  Settings,
  SquareTerminal,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from '../../kit/icon-button';
import { MenuItem } from '../../kit/menu-item';
import { MenuSeparator } from '../../kit/menu-separator';
import { Popover } from '../../kit/popover';
import { useConfirm } from '../../kit/use-confirm';
import { writeStored } from '../../lib/page-storage';
import { failureText } from '../../lib/resource';
import { ModelProviderLogo, resolveAgentBackendProvider } from '../../widgets/logos/model-provider-logo';
import { requestAgentPanelSection } from '../agent-panel/panel-section';
import { continueInTerminalKey } from '../agent-panel/terminal-keys';
import { isSandboxAgent } from '../agent-panel/workspace-of';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { isMultiAgent, isSpaceMode, shownLayout } from '../context/room-view';
import { useTeamNav } from '../spaces/team-nav';
import type { useFullscreen } from './full-screen';
import { LAYOUTS } from './layouts';

/** What the pane around the header has to offer. An item shows only when its target is given. */
export interface MenuTargets {
  fullscreen: ReturnType<typeof useFullscreen>;
  integrateControl?: ReactNode;
  memory?: { isOpen: boolean; setOpen: (isOpen: boolean) => void };
}

interface Props extends MenuTargets {
  isSmall: boolean;
  /** The side panel is a column. */
  isWide: boolean;
  onOpenAmbientLog: () => void;
}

interface Item {
  icon: LucideIcon;
  label: string;
  /** Makes it a check item. */
  active?: boolean;
  onSelect: () => void;
}

export function RoomHeaderMenu(props: Props) {
  const { ask } = useConfirm();
  const alert = (title: string) => void ask({ title, action: 'OK', cancel: false });
  return (
    <Popover
      label="More room actions"
      align="end"
      className="w-62"
      trigger={<IconButton icon={Ellipsis} size="sm" label="More room actions" tooltip="" />}
    >
      <MenuContent {...props} onFailure={alert} />
    </Popover>
  );
}

type ContentProps = Props & { onFailure: (sentence: string) => void };

function MenuContent(props: ContentProps) {
  const { selectedAgent } = useRoomContext();
  const spaceMode = useRoomValue(isSpaceMode);
  const items = useItems(props);
  return (
    <>
      {selectedAgent && !spaceMode && (
        <>
          <p className="flex h-7 shrink-0 items-center gap-2 px-2.5 text-sm text-muted">
            <span className="flex shrink-0">
              <ModelProviderLogo provider={resolveAgentBackendProvider(selectedAgent.backend)} size={13} />
            </span>
            <span className="truncate">Messages go to {selectedAgent.label}</span>
          </p>
          <MenuSeparator />
        </>
      )}
      {items.map(({ label, ...item }) => (
        <MenuItem key={label} {...item}>
          {label}
        </MenuItem>
      ))}
      {props.isSmall && !spaceMode && (
        <div className="mx-1 mt-1 border-t border-line pt-2 pb-1 empty:hidden">{props.integrateControl}</div>
      )}
    </>
  );
}

function useItems({ isSmall, isWide, fullscreen, memory, onOpenAmbientLog, onFailure }: ContentProps): Item[] {
  const room = useRoomContext();
  const spaceMode = useRoomValue(isSpaceMode);
  const layout = useRoomValue(shownLayout);
  const hasLayouts = useRoomValue(isMultiAgent) && !spaceMode;
  const spaces = useTeamNav()?.spaces;
  const items: Item[] = [];

  if (!isWide) {
    const onSelect = () => room.openAgentsNavigator(spaceMode ? 'spaces' : 'agents');
    items.push({ icon: PanelLeft, label: 'Agents & spaces', onSelect });
  }
  if (spaceMode && room.canManage && spaces?.isActiveKnown) {
    const { id, ambientVorn } = spaces.activeSpace;
    const onSelect = () =>
      spaces.setAmbient(id, !ambientVorn).catch((error) => onFailure(failureText(error, 'Failed to update Ardix')));
    const label = ambientVorn ? 'Ardix: stop stepping in' : 'Ardix: step in when useful';
    if (!room.isArchived) items.push({ icon: MessageCircleReply, label, active: Boolean(ambientVorn), onSelect });
    items.push({ icon: ScrollText, label: 'Ardix ambient log', onSelect: onOpenAmbientLog });
  }
  if (hasLayouts && isSmall) {
    for (const { value, label, icon } of LAYOUTS.toReversed()) {
      items.push({
        icon,
        label: `${label} view`,
        active: layout === value,
        onSelect: () => room.setViewMode(value),
      });
    }
  }
  if (memory && !spaceMode && room.roomInfo?.orgId) {
    items.push({ icon: Brain, label: 'Memory', active: memory.isOpen, onSelect: () => memory.setOpen(!memory.isOpen) });
  }
  const agent = room.selectedAgent;
  if (!spaceMode && agent && isSandboxAgent(agent)) {
    const onSelect = () => {
      writeStored(continueInTerminalKey(agent.id), '1', 'session');
      requestAgentPanelSection('terminal');
      room.setArtifactsOpen(true);
    };
    items.push({ icon: SquareTerminal, label: 'Continue in terminal', onSelect });
  }
  if (fullscreen.supported) {
    const { active, toggle } = fullscreen;
    items.push({
      icon: active ? Minimize : Maximize,
      label: active ? 'Exit full screen' : 'Full screen',
      active,
      onSelect: toggle,
    });
  }
  items.push({ icon: Settings, label: 'Session settings', onSelect: () => room.setSettingsOpen(true) });
  return items;
}
