/*
 * Shows one agent's heading, figures and transcript, either in a modal sheet or in a panel that
 * sits in its parent's row. Both forms get the same frame object, so they differ in the container
 * and not in the content. The panel registers itself as a layer and closes through the function it
 * gets back.
 */
import { type ReactNode, useId } from 'react';
import type { SwarmAgent } from '../../../../common/swarms';
import { DialogFrame } from '../../../kit/dialog-frame';
import { Sheet } from '../../../kit/sheet';
import { cn } from '../../../lib/cn';
import { counted } from '../../../lib/counted';
import { useLayer } from '../../../lib/layers';
import { AgentBadge } from '../../../widgets/machines/agent-badge';
import { formatUsd } from '../model/swarm-formats';
import { EstimatedHint, FLOATING_PANEL, MachineTag, RoleName } from '../model/swarm-marks';
import { AgentTranscript } from './agent-transcript';

interface Props {
  swarmId: string;
  agent: SwarmAgent;
  onClose: () => void;
  /** A panel in its parent's row, without a backdrop: what is around it stays in use. */
  floating?: boolean;
}

export function AgentDrawer({ swarmId, agent, onClose, floating }: Props) {
  // Built once and spread into whichever container is chosen, so a change here reaches both. The
  // key on the transcript remounts it when the drawer is handed another agent, which keeps the
  // state of one agent's transcript from carrying over to the next.
  const frame = {
    label: `@${agent.label}`,
    title: (
      <span className="flex flex-wrap items-center gap-x-2 gap-y-1">
        @{agent.label}
        <AgentBadge backend={agent.backend} modelId={agent.modelId} />
        <MachineTag machineId={agent.machineId} machineName={agent.machineName} />
      </span>
    ),
    description: (
      <>
        <RoleName of={agent.role} /> · {counted(agent.cycles, 'cycle')} · {formatUsd(agent.spentUsd)}
        <EstimatedHint backends={[agent.backend]} />
        {agent.cursorAgentId && (
          <span className="ml-2 font-mono text-xs break-all text-faint">{agent.cursorAgentId}</span>
        )}
      </>
    ),
    children: <AgentTranscript key={agent.id} swarmId={swarmId} agent={agent} />,
    onClose,
  };
  // The sheet takes up to 672px but leaves 32px of the window free. The floating form takes its
  // width from its parent's row instead.
  return floating ? (
    <FloatingDrawer {...frame} />
  ) : (
    <Sheet open className="w-[min(672px,calc(100vw-32px))]" {...frame} />
  );
}

interface FloatingProps {
  label: string;
  title: ReactNode;
  description: ReactNode;
  children: ReactNode;
  onClose: () => void;
}

/**
 * Label and onClose are taken out because the aside and the layer need them. What remains in frame
 * is the title, description and children, passed on to DialogFrame.
 */
function FloatingDrawer({ label, onClose, ...frame }: FloatingProps) {
  const titleId = useId();
  // The frame's close control gets dismiss and not onClose, so closing goes through the layer that
  // was registered here.
  const dismiss = useLayer(true, onClose);
  return (
    // Less than half as wide as the scene, whose middle shows the agent.
    <aside
      aria-label={label}
      className={cn(FLOATING_PANEL, 'relative flex max-h-full w-[min(400px,42%)] shrink-0 animate-rise flex-col')}
    >
      <DialogFrame titleId={titleId} onClose={dismiss} {...frame} />
    </aside>
  );
}
