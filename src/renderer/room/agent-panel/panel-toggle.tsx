import { PanelRight } from 'lucide-react';
import { IconButton } from '../../kit/icon-button';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { requestAgentPanelSection } from './panel-section';
import { isWorkspaceAgent } from './workspace-of';

export function AgentPanelToggle() {
  const { artifactsOpen, setArtifactsOpen } = useRoomContext();
  const hasWorkspace = useRoomValue(({ selectedAgent }) => isWorkspaceAgent(selectedAgent));
  const toggle = () => {
    if (!artifactsOpen) requestAgentPanelSection(hasWorkspace ? 'git' : 'artifacts');
    setArtifactsOpen(!artifactsOpen);
  };
  const opens = hasWorkspace ? 'Open git and files' : 'Open artifacts';
  return (
    <IconButton
      icon={PanelRight}
      size="sm"
      label={artifactsOpen ? 'Close panel' : 'Open panel'}
      tooltip={artifactsOpen ? 'Close panel' : opens}
      aria-pressed={artifactsOpen}
      onClick={toggle}
    />
  );
}
