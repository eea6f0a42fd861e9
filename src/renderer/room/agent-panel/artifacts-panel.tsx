import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { RoomAgent } from '../../../common/rooms';
import { IconButton } from '../../kit/icon-button';
import { Tabs } from '../../kit/tabs';
import { listen } from '../../lib/listen';
import { writeStored } from '../../lib/page-storage';
import { sharesFolder } from '../agent-status/workspace-git';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { ARCHIVED } from '../context/room-view';
import { resolveAgentRunStatus } from '../live/agent-status';
import { ArtifactsBrowser } from './artifacts-browser';
import { SandboxFilesView } from './files-view';
import { SandboxGitView } from './git-view';
import { MachineTerminalView } from './machine-terminal-view';
import { PanelMessage } from './panel-message';
import {
  isSandboxSection,
  readSection,
  SANDBOX_SECTIONS,
  type SandboxSection,
  SECTION_EVENT,
  SECTION_KEY,
} from './panel-section';
import { SandboxTerminalView } from './sandbox-terminal-view';
import { computerOf, isSandboxAgent, isWorkspaceAgent, type MachineTerminal, machineTerminalOf } from './workspace-of';

/** Narrower than this the header has no room for the agent's name. */
const LABEL_FROM_PX = 440;

function useSection(): [SandboxSection, (section: SandboxSection) => void] {
  const [section, setSection] = useState(readSection);
  useEffect(
    () => listen(window, { [SECTION_EVENT]: ({ detail }) => isSandboxSection(detail) && setSection(detail) }),
    [],
  );
  const choose = (next: SandboxSection) => {
    setSection(next);
    writeStored(SECTION_KEY, next);
  };
  return [section, choose];
}

const pairOf = ({ machineId, agentId }: MachineTerminal) => `${machineId}:${agentId}`;

/**
 * The machine terminals that stay mounted once they were shown, so that they are there at once: the selected agent's,
 * and in split view those of the agents that have a pane.
 */
function useLiveTerminals(selected: RoomAgent | null, isShown: boolean): MachineTerminal[] {
  const { agents, visibleIds, splitActive } = useRoomContext();
  const onView = agents
    .filter(({ id }) => id === selected?.id || (splitActive && visibleIds.includes(id)))
    .flatMap((agent) => machineTerminalOf(agent) ?? []);
  const [pairs, setPairs] = useState<string[]>([]);
  const live = onView.filter((terminal) => pairs.includes(pairOf(terminal)));
  const current = machineTerminalOf(selected);
  if (isShown && current && !pairs.includes(pairOf(current))) setPairs([...live, current].map(pairOf));
  return live;
}

/** The selected agent's git, files, terminals and artifacts. Each view is keyed by its agent and starts over with another. */
export function ArtifactsPanel({ width, onClose }: { width: number; onClose: () => void }) {
  const { roomId, socket, canWork, isArchived, userId, selectedAgent: agent } = useRoomContext();
  const isRunning = useRoomValue(({ selectedStatus }) => selectedStatus === 'running');
  const [section, choose] = useSection();
  const hasWorkspace = isWorkspaceAgent(agent);
  const hasTerminal = isSandboxAgent(agent) || machineTerminalOf(agent) !== null;
  const tabs = SANDBOX_SECTIONS.filter(({ id }) => id !== 'terminal' || hasTerminal);
  const listed = tabs.some(({ id }) => id === section) ? section : 'git';
  const active = hasWorkspace ? listed : 'artifacts';
  const terminals = useLiveTerminals(agent, active === 'terminal');
  const computer = computerOf(agent, userId);
  const fitsHeader = width >= LABEL_FROM_PX && !computer;

  return (
    <div className="flex min-h-0 flex-1 flex-col bg-page">
      {hasWorkspace && (
        <header className="flex h-11 shrink-0 items-center gap-2 px-2 shadow-[inset_0_-1px_0_var(--color-line)]">
          <div className="min-w-0 shrink self-end **:[[role=tab]]:h-11">
            <Tabs label="Agent panel" tabs={tabs} active={active} onChange={choose} />
          </div>
          <span className="min-w-0 flex-1 truncate text-right text-sm text-muted">{fitsHeader && agent?.label}</span>
          <IconButton icon={X} size="sm" label="Close panel" onClick={onClose} />
        </header>
      )}
      {hasWorkspace && !fitsHeader && (
        <p className="shrink-0 border-b border-line px-3 py-1.5 text-sm wrap-anywhere text-muted">
          {agent?.label}
          {computer && <span className="text-ink"> on {computer}</span>}
        </p>
      )}
      <div className="min-h-0 flex-1">
        {active === 'artifacts' && (
          <ArtifactsBrowser
            key={agent?.id}
            roomId={roomId}
            agentId={agent?.id}
            agentLabel={agent?.label}
            width={width}
            embedded={hasWorkspace}
            onClose={onClose}
          />
        )}
        {agent && active === 'git' && (
          <AgentGit
            key={agent.id}
            agent={agent}
            computer={agent.machineOwner && computer}
            width={width}
            isRunning={isRunning}
            onOpenTerminal={hasTerminal ? () => choose('terminal') : undefined}
          />
        )}
        {agent && active === 'files' && (
          <SandboxFilesView key={agent.id} roomId={roomId} agentId={agent.id} width={width} />
        )}
        {active === 'terminal' && !canWork && (
          <PanelMessage>
            {isArchived ? ARCHIVED : 'Viewers can’t use terminals. The host can make you an editor.'}
          </PanelMessage>
        )}
        {agent && active === 'terminal' && canWork && isSandboxAgent(agent) && (
          <SandboxTerminalView
            key={agent.id}
            roomId={roomId}
            agentId={agent.id}
            backend={agent.backend}
            isRunning={isRunning}
            socket={socket}
            width={width}
          />
        )}
        {canWork &&
          terminals.map((terminal) => (
            <div
              key={pairOf(terminal)}
              hidden={active !== 'terminal' || terminal.agentId !== agent?.id}
              className="h-full"
            >
              <MachineTerminalView {...terminal} socket={socket} width={width} />
            </div>
          ))}
      </div>
    </div>
  );
}

interface GitProps {
  agent: RoomAgent;
  computer?: string;
  width: number;
  isRunning: boolean;
  onOpenTerminal?: () => void;
}

function AgentGit({ agent, ...rest }: GitProps) {
  const { roomId, socket, canWork, isArchived } = useRoomContext();
  const whyNot = isArchived ? ARCHIVED : 'Viewers can read changes, but not act on them.';
  const awaitsApproval = useRoomValue(({ pendingApprovals, userId }) =>
    pendingApprovals.some(
      (request) =>
        request.agentId === agent.id && request.driverUserId === userId && request.toolName.startsWith('git '),
    ),
  );
  const isAtWork = useRoomValue(({ agents, statusByAgent }) =>
    agents.some(
      (other) =>
        (other.id === agent.id || sharesFolder(agent, other)) &&
        resolveAgentRunStatus(other, statusByAgent) === 'running',
    ),
  );
  return (
    <SandboxGitView
      roomId={roomId}
      agentId={agent.id}
      socket={socket}
      isAtWork={isAtWork}
      awaitsApproval={awaitsApproval}
      lockReason={canWork ? undefined : whyNot}
      {...rest}
    />
  );
}
