import { Bot, Cloud, FileDiff, ListChecks, Package, Pencil, Radio } from 'lucide-react';
import { SettingsAction, SettingsRow, SettingsSection } from '../../../kit/settings-rows';
import { Toggle } from '../../../kit/settings-toggle';
import { requestAgentPanelSection } from '../../agent-panel/panel-section';
import { useRoomContext, useRoomValue } from '../../context/room-context';
import { isMultiAgent, selectedRuntime } from '../../context/room-view';
import { SplitAgentPicker } from '../../header/split-agent-picker';
import { AgentNameEditor } from '../../side-panel/agent-name-editor';
import { useLeaveSettings } from './use-leave-settings';

export const AgentsSettings = () => (
  <>
    <Layout />
    <SelectedAgent />
    <OpenPanels />
  </>
);

function Layout() {
  const room = useRoomContext();
  const canSplit = useRoomValue(isMultiAgent);
  return (
    <SettingsSection title="Layout" description="Switch between Tabs and Split from the View menu in the header.">
      <SettingsRow
        icon={Radio}
        title="Broadcast to agents"
        description="Send one message to every agent shown in split view"
        control={
          <Toggle
            label="Broadcast to agents"
            checked={room.broadcastEnabled}
            onChange={room.handleBroadcastEnabledChange}
          />
        }
      />
      {canSplit && (
        <div className="rounded-lg border border-line bg-page px-3.5 py-3">
          <p className="text-ink">Visible in split view</p>
          <p className="mb-2 text-sm text-muted">Agents with the eye open stay on screen</p>
          <SplitAgentPicker />
        </div>
      )}
    </SettingsSection>
  );
}

function SelectedAgent() {
  const room = useRoomContext();
  if (!room.selectedAgent || !room.canManage) return null;
  const { id, label, planMode } = room.selectedAgent;
  return (
    <SettingsSection title="Selected agent">
      <SettingsRow
        icon={Pencil}
        title="Name"
        description="Click the name to edit it"
        control={
          <AgentNameEditor
            key={id}
            label={label}
            canEdit
            onRename={(next) => room.handleRenameAgent(id, next)}
            className="block h-7 max-w-52 px-2 font-medium text-ink"
          />
        }
      />
      <SettingsRow
        icon={ListChecks}
        title="Plan mode"
        description={<span className="wrap-anywhere">{label} explores and proposes, without editing</span>}
        control={
          <Toggle
            label="Plan mode"
            checked={planMode}
            disabled={room.togglingPlanMode}
            onChange={room.handleTogglePlanMode}
          />
        }
      />
    </SettingsSection>
  );
}

function OpenPanels() {
  const room = useRoomContext();
  const isCloud = useRoomValue(selectedRuntime) === 'cloud';
  const leaveFor = useLeaveSettings();
  const openArtifacts = () => {
    requestAgentPanelSection('artifacts');
    room.setArtifactsOpen(true);
  };
  return (
    <SettingsSection title="Open panels">
      <SettingsAction
        icon={Bot}
        title={room.canManage ? 'Manage agents' : 'Agents'}
        description={room.canManage ? 'Add, stop, or rename agents' : 'See who works in this session'}
        onClick={leaveFor(() => room.openAgentsNavigator('agents'))}
      />
      <SettingsAction
        icon={isCloud ? Cloud : FileDiff}
        title={isCloud ? 'Cloud run' : 'Changes'}
        description={isCloud ? 'Cloud run and pull request' : 'File diffs from the current agent'}
        onClick={leaveFor(room.setChangesOpen)}
      />
      <SettingsAction
        icon={Package}
        title="Artifacts"
        description="Files the agents produced"
        onClick={leaveFor(openArtifacts)}
      />
    </SettingsSection>
  );
}
